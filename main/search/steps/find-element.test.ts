import { expect, test } from 'vitest'
import type { InteractiveElement, PageSnapshot } from '../../browser-scripts/snapshot'
import { findElement, matchesSelector } from './find-element'

const element = (fields: Partial<InteractiveElement>): InteractiveElement => ({
  ref: '1',
  tag: 'button',
  text: '',
  role: null,
  placeholder: null,
  href: null,
  id: null,
  className: null,
  attributes: {},
  boundingBox: { x: 0, y: 0, width: 10, height: 10 },
  inViewport: true,
  ...fields,
})

const sendButton = element({
  id: 'send',
  className: 'btn send-btn',
  attributes: { 'aria-label': '发送', title: 'a.b', lang: 'zh-CN', 'data-x': '' },
})

test.each<[string, boolean]>([
  ['button.send-btn', true],
  ['Button.send-btn', false],
  ['.send', false],
  ['#send.btn[aria-label="发送"]', true],
  ['[aria-label=发送]', true],
  ['[aria-label="发送"].other', false],
  ['[placeholder]', false],
  ['[data-x]', true],
  // An empty attribute value matches none of the supported forms, so it imposes no condition.
  ['[data-x="1"]', false],
  ['[data-x=""]', true],
  ['[title="a . b"]', true],
  ['[title^=a]', true],
  ['[title$="b"]', true],
  ["[title*='.']", true],
  ['[lang|=zh]', true],
  ['[lang~=zh]', false],
  ['button .btn', true],
  ['div button', false],
  ['button:hover', false],
  ['button, a', false],
  ['  ', false],
])('%s matches: %s', (selector, matches) => {
  expect(matchesSelector(sendButton, selector)).toBe(matches)
})

test('locators apply in order of precedence, and the earlier entry of a list wins', () => {
  const snapshot = {
    interactiveElements: [
      element({ ref: '3', tag: 'a', text: 'SEND 消息', role: 'link' }),
      element({ ref: '1', className: 'second' }),
      element({ ref: '2', tag: 'textarea', className: 'first', placeholder: '问点什么' }),
      element({ ref: '4', tag: 'textarea', text: '发送' }),
    ],
  } as PageSnapshot
  const find = (locators: Parameters<typeof findElement>[1]) => findElement(snapshot, locators)?.ref
  expect(find({ selector: ['.first', '.second'], ref: '3' })).toBe('2')
  expect(find({ selector: '.none', ref: '3', textMatch: '发送' })).toBe('3')
  expect(find({ ref: '99', textMatch: ['^none$', '^发送$'] })).toBe('4')
  expect(find({ textMatch: 'send' })).toBe('3')
  expect(find({ role: 'link', tag: 'textarea' })).toBe('3')
  expect(find({ tag: 'textarea', placeholder: '问' })).toBe('2')
  expect(find({ tag: 'textarea', placeholder: 'nothing' })).toBe('2')
  expect(find({ placeholder: '问' })).toBeUndefined()
  expect(find({ ref: 3 as unknown as string })).toBeUndefined()
  expect(() => find({ textMatch: '(' })).toThrow(SyntaxError)
})
