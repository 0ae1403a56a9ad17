// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest'
import { keepSelectAllInFields } from './select-all'

keepSelectAllInFields()
beforeEach(() => {
  document.body.innerHTML = '<button>菜单</button><input><textarea></textarea><p data-select-all>正文</p>'
})

const pressSelectAll = (selector: string) => {
  const press = new KeyboardEvent('keydown', { key: 'a', ctrlKey: true, bubbles: true, cancelable: true })
  document.querySelector(selector)!.dispatchEvent(press)
  return { isLeftToField: !press.defaultPrevented, selected: String(getSelection()) }
}

test('Ctrl+A selects the text of the field, else the document in front, and never the whole window', () => {
  for (const field of ['input', 'textarea'])
    expect(pressSelectAll(field)).toEqual({ isLeftToField: true, selected: '' })
  expect(pressSelectAll('button')).toEqual({ isLeftToField: false, selected: '正文' })
  document.body.insertAdjacentHTML('beforeend', '<div role=dialog><p data-select-all>附件</p></div>')
  expect(pressSelectAll('button')).toEqual({ isLeftToField: false, selected: '附件' })
})
