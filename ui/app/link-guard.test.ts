// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { setupGlobalRoutingGuard } from './link-guard'

setupGlobalRoutingGuard()

test.each([
  { href: 'https://a.example/', isPrevented: true, isOpenedOutside: true },
  { href: 'HTTPS://A.EXAMPLE/', isPrevented: true, isOpenedOutside: true },
  { href: 'javascript:alert(1)', isPrevented: true, isOpenedOutside: false },
  { href: 'file:///etc/passwd', isPrevented: true, isOpenedOutside: false },
  { href: 'notes.md', isPrevented: true, isOpenedOutside: false },
  { href: 'mailto:a@a.example', isPrevented: false, isOpenedOutside: false },
])('a click on a link to $href', ({ href, isPrevented, isOpenedOutside }) => {
  const open = vi.spyOn(window, 'open').mockReset().mockReturnValue(null)
  const link = document.body.appendChild(Object.assign(document.createElement('a'), { href }))
  const click = new MouseEvent('click', { bubbles: true, cancelable: true })
  link.dispatchEvent(click)
  expect([click.defaultPrevented, open.mock.calls.length > 0]).toEqual([isPrevented, isOpenedOutside])
})
