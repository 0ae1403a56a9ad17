// @vitest-environment jsdom
import { expect, test } from 'vitest'
import clickGetCoords from './click-get-coords'
import snapshot from './snapshot'

test('after a scroll, a reference leads to the element that the latest snapshot lists under it', () => {
  document.body.innerHTML = '<button id=cancel>取消</button><button id=delete>删除</button>'
  const buttons = [...document.querySelectorAll('button')]
  let scrolled = 0
  // The test environment computes no layout: the buttons are 100 pixels high, one below the other.
  buttons.forEach((button, index) => {
    button.getBoundingClientRect = () => new DOMRect(0, index * 100 - scrolled, 80, 100)
  })
  document.elementFromPoint = (_, y) => buttons[Math.floor((y + scrolled) / 100)] ?? null
  const listed = () => snapshot().interactiveElements.map(({ ref, id }) => [ref, id])

  expect(listed()).toEqual([
    ['1', 'cancel'],
    ['2', 'delete'],
  ])
  scrolled = 100
  expect(listed()).toEqual([['1', 'delete']])
  expect(clickGetCoords({ ref: '1' })).toEqual({ found: true, x: 40, y: 50 })
  expect(clickGetCoords({ ref: '2' })).toEqual({ found: false })
})
