import { expect, test } from 'vitest'
import { isBrowserShortcut } from './browser-defaults'

const press = (text: string) => {
  const parts = text.split('+')
  const key = parts.pop()!
  const has = (name: string) => parts.includes(name)
  return { key, ctrlKey: has('ctrl'), shiftKey: has('shift'), altKey: has('alt'), metaKey: has('cmd') }
}

test.each([
  {
    on: 'Linux and Windows',
    isMac: false,
    browser:
      'ctrl+n ctrl+W ctrl+1 ctrl+f ctrl+u ctrl+Tab ctrl+shift+I ctrl+shift+C F5 F12 alt+ArrowLeft alt+d shift+Escape BrowserBack',
  },
  { on: 'macOS', isMac: true, browser: 'cmd+n cmd+T cmd+1 cmd+f cmd+alt+i cmd+shift+C ctrl+Tab F12' },
  {
    on: 'Linux and Windows',
    isMac: false,
    page: 'a Enter Escape Tab ctrl+a ctrl+C ctrl+shift+V ctrl+shift+Z ctrl+ArrowLeft ctrl+shift+End ctrl+b ctrl+alt+q shift+F10',
  },
  { on: 'macOS', isMac: true, page: 'cmd+c cmd+q cmd+w cmd+h alt+q ctrl+a cmd+ArrowLeft cmd+shift+z' },
])('on $on, blocks [$browser] and allows [$page]', ({ isMac, browser = '', page = '' }) => {
  const taken = (keys: string) => keys.split(' ').filter(key => key && isBrowserShortcut(press(key), isMac))
  expect(taken(browser)).toEqual(browser.split(' ').filter(Boolean))
  expect(taken(page)).toEqual([])
})
