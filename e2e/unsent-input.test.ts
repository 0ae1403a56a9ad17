import { expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestService } from '../service/testing'
import { storeConfiguredBrand } from './support/configured-brand'
import { openWorkspace } from './support/open-workspace'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
const COMPOSER = '[data-tour=composer] [contenteditable=true]'

test('what the user has typed is there after the application was killed, closed or reloaded', async () => {
  await storeConfiguredBrand(desktop.userDataDir, 6)
  let { page, ...application } = await openWorkspace(
    desktop,
    await startTestService({ pageOrigins: [PAGE_ORIGIN] }),
  )
  const draft = () => page.waitForSelector(COMPOSER).then(composer => composer!.evaluate(e => e.textContent))
  const type = async (text: string) => {
    await page.click(COMPOSER)
    desktop.xdotool('key', 'End')
    desktop.xdotool('type', text)
  }

  await type('one ')
  await new Promise(resolve => setTimeout(resolve, 1000))
  await desktop.endProcesses()
  page = (await application.openAgain()).page
  await expect.poll(draft).toBe('one')

  await type(' two')
  await page.reload()
  await expect.poll(draft).toBe('one two')

  await type(' three')
  await desktop.press('alt+F4')
  await expect.poll(() => desktop.processes()).toEqual([])
  page = (await application.openAgain()).page
  await expect.poll(draft).toBe('one two three')
})
