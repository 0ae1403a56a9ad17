// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { drawBackdrop } from './sign-in-backdrop'

/** Draws the text around a card of 400 by 380 pixels in the middle of the window. The brand stands in brackets. */
function draw(width: number, height: number) {
  Object.assign(globalThis, { innerWidth: width, innerHeight: height })
  const [left, top] = [width / 2 - 200, height / 2 - 190]
  const box = { left, top, right: left + 400, bottom: top + 380 }
  const backdrop = document.createElement('div')
  drawBackdrop(backdrop, { getBoundingClientRect: () => box } as Element)
  for (const brand of backdrop.querySelectorAll('b')) brand.replaceWith(`[${brand.textContent}]`)
  return [...backdrop.children].map(line => line.textContent)
}

test('the text flows around the card, with the brand to its right', () => {
  expect(draw(1366, 768)).toEqual([
    '选防晒，质地清爽比倍数更重要，通勤补涂也方便。想给父',
    '母换一张软硬适中　　　　　　　　　　的床垫，先去门店',
    '躺十分钟。在家做　　　　　　　　　　手冲咖啡，磨豆机',
    '值得多花点钱，可　　　　　　　　　　以看看[您的品牌]。',
    '小户型买洗碗机，　　　　　　　　　　先量好橱柜的深度',
    '和宽度。给长辈买　　　　　　　　　　助听器时先试戴一',
    '周，售后网点也要　　　　　　　　　　近。短途出差的行',
    '李箱，二十寸最稳妥，轮子安静比外观更重要。养猫人家的',
  ])
})

test('in a narrow window the brand stands above the card, and in a tiny one there is no text', () => {
  expect(draw(800, 900).filter(line => line.trim())).toEqual([
    '分钟。在家做手冲咖啡，磨豆机值',
    '得多花点钱，可以看看[您的品牌]。',
    '小户型买洗碗机，先量好橱柜的深',
    '度和宽度。给长辈买助听器时先试',
  ])
  expect(draw(420, 700).join('').trim()).toBe('')
})

test('no line begins with a comma or full stop', () => {
  const lines = [1000, 1100, 1200, 1300, 1400, 1500].flatMap(width => draw(width, 900))
  expect(lines.filter(line => /(^|　)[，。]/.test(line))).toEqual([])
})
