import { expect, test } from 'vitest'
import { layOutCloud } from './cloud-layout'

const area = { width: 430, height: 270 }
const words = Array.from({ length: 100 }, (_, index) => ({
  word: '光线柔和'.slice(index % 3),
  weight: 10 / (index + 1),
  color: '',
}))

test('a hundred keywords fit a narrow card without overlapping, in the same places every time', () => {
  const placed = layOutCloud(words, area)
  expect(placed).toHaveLength(100)
  expect(placed[0]).toMatchObject({ x: 0, y: 0 })
  expect(placed[0].fontSize).toBeGreaterThan(placed[1].fontSize)
  const faults = placed.filter(
    a =>
      a.width < a.fontSize * a.word.length ||
      Math.abs(a.x) + a.width / 2 > area.width / 2 ||
      Math.abs(a.y) + a.height / 2 > area.height / 2 ||
      placed.some(
        b =>
          a !== b &&
          2 * Math.abs(a.x - b.x) < a.width + b.width &&
          2 * Math.abs(a.y - b.y) < a.height + b.height,
      ),
  )
  expect(faults).toEqual([])
  expect(layOutCloud(words, area)).toEqual(placed)
})

test('a word that is too long for its size shrinks to fit', () => {
  const [placed] = layOutCloud([{ word: '长'.repeat(20), weight: 1, color: '' }], area)
  expect(placed.fontSize).toBe(20)
})
