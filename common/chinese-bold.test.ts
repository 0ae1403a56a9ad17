import { expect, test } from 'vitest'
import { guardBoldInHtml } from './chinese-bold'

test.each([
  ['<strong>优点：</strong>光线', '<strong>优点：|</strong>光线'],
  ['是<strong>\u200b“好”<wbr></strong>的', '是<strong>\u200b|“好”<wbr>|</strong>的'],
  ['是<strong>好</strong>的', '是<strong>好</strong>的'],
  ['是<strong>\u200b<wbr></strong>的', '是<strong>\u200b<wbr></strong>的'],
])("guards the editor's %s only where its markers would not be recognised", (html, guarded) => {
  expect(guardBoldInHtml(html).replaceAll('\ufdd0', '|')).toBe(guarded)
})
