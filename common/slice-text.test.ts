import { expect, test } from 'vitest'
import { sliceText } from './slice-text'

test.each<[string, number, number | undefined, string]>([
  ['品牌😀好', 0, 4, '品牌😀'],
  ['品牌😀好', 0, 3, '品牌'],
  ['品牌😀好', 3, undefined, '好'],
  ['品牌😀好', -2, undefined, '好'],
])('%s from %s to %s is %s', (text, start, end, part) => {
  expect(sliceText(text, start, end)).toBe(part)
})
