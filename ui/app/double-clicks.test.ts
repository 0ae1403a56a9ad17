// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { keepDoubleClicksOnOneControl } from './double-clicks'

keepDoubleClicksOnOneControl()

test.each([
  ['a control gets both clicks, wherever they hit it', 'delete icon', 'delete icon'],
  ['what is there after the first click gets none', 'delete row', 'delete'],
  ['what a row of a list has opened gets none', 'row delete', 'row'],
  ['a word is selected across the elements of a text', 'text bold', 'text bold'],
  ['the third click and all that follow count', 'delete row row row row', 'delete row row row'],
])('%s', (_rule, clicks, received) => {
  document.body.innerHTML = `<main><p id=text>很<b id=bold>柔和</b></p><p id=row role=treeitem>文档</p>
    <button id=delete><i id=icon></i>删除</button></main>`
  const clicked: string[] = []
  const main = document.querySelector('main')!
  main.addEventListener('click', ({ target }) => clicked.push((target as Element).id))

  const ids = clicks.split(' ')
  // A press that is not prevented selects the text that it hits.
  const prevented = ids.filter((id, index) => {
    const [press, click] = ['mousedown', 'click'].map(
      type => new MouseEvent(type, { detail: (index % 3) + 1, bubbles: true, cancelable: true }),
    )
    for (const event of [press, click]) document.getElementById(id)!.dispatchEvent(event)
    return press.defaultPrevented
  })
  expect(clicked.join(' ')).toBe(received)
  expect(prevented).toHaveLength(ids.length - clicked.length)

  document.getElementById('row')!.click() // As the keyboard does, without a press.
  expect(clicked.at(-1)).toBe('row')
})
