import { describe, expect, test } from 'vitest'
import { computeHitAliases, resolveProductId } from './names'

const competitors = [
  { id: 'newer', name: 'ACME', aliases: ['顶点'] },
  { id: 'older', name: 'ACME', aliases: ['Zenith Pro', 'A'] },
]
const resolve = (id: string | null, name: string, brandName: string | undefined = '净泉') =>
  resolveProductId({ id, name }, competitors, 'brand', brandName, ['JQ', '泉', '净泉 '])

describe('a ranked product', () => {
  test.each([
    ['the brand with a product line', null, ' 净泉 X5 净水器', 'brand'],
    ['an alias in other letters', null, 'jq pro', 'brand'],
    ['the id of the brand', 'brand', '某产品', 'brand'],
    ['the id of a competitor before the name of the brand', 'older', '净泉', 'older'],
    ['the exact name of a competitor, the newer first', null, 'ACME', 'newer'],
    ['the name of a competitor in other letters', null, 'acme', null],
    ['a whole alias of a competitor', null, ' zenith pro', 'older'],
    ['part of an alias', null, 'zenith', null],
    ['an alias of one character', null, 'a', null],
    ['an alias of one character of the brand', null, '泉水', null],
  ])('%s', (_, id, name, subject) => {
    expect(resolve(id, name)).toEqual({
      product_id: subject,
      competitor_brand_id: subject === 'brand' ? null : subject,
    })
  })

  test('does not resolve to the brand when it has no name', () => {
    expect(resolve(null, 'X', '').product_id).toBeNull()
  })
})

test('every alias that occurs in an answer is reported once, even a short one', () => {
  expect(computeHitAliases('jq 与泉的对比：顶点更好', competitors, ['JQ', '泉', 'JQ', ''])).toEqual([
    'JQ',
    '泉',
    '顶点',
  ])
})
