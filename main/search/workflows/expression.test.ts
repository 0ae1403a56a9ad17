// biome-ignore-all lint/suspicious/noTemplateCurlyInString: placeholders of workflows look like that
import { describe, expect, test } from 'vitest'
import { evaluateExpression, readStatePath } from './expression'
import { interpolateParams } from './interpolation'

const list = [1, { name: '甲' }]
const state = { data: { count: 3, text: '12', title: '', list, nothing: null, 链接: 'u' } }

test.each<[string, unknown]>([
  ['state.data.count >= 3', true],
  ["state.data.title || 'none'", 'none'],
  ['state.data.text > 9', true],
  ["'a10' < 'a9'", true],
  ["'abc' < 5", false],
  ['state.data.count === "3"', false],
  ['state.data.count == "3"', true],
  ['state.data.missing == null', true],
  ['state.data.missing === null', false],
  ['null == 0', false],
  // The prefix binds tighter than the comparison, and && tighter than ||.
  ['!state.data.count === false', true],
  ['true || state.data.missing.inner && false', true],
  ['(true || false) && false', false],
  ['false && state.data.missing.inner', false],
  ['5 > 4 > 3', false],
  ["state.data.list[1]['name']", '甲'],
  ['state.data.list.length', 2],
  ['state.data.text.length', 2],
  ['state.data.链接', 'u'],
  ['state.data.list === state.data.list', true],
  ['state.data.count.toFixed', undefined],
  ['state.constructor', undefined],
  ["state['__proto__']", undefined],
  [String.raw`'it\'s \u4e2d' === "it's 中"`, true],
  ['-1.5 < 0', true],
])('%s', (expression, value) => {
  expect(evaluateExpression(expression, state)).toEqual(value)
})

test.each([
  'state.data.list.map(x)',
  'state.data.count = 5',
  '1 + 1',
  'process',
  'state.data.count >=',
  '(state.data',
  "'open",
  'state.data.missing.inner',
  '',
  '1 2',
  'state.',
  `${'('.repeat(100_000)}1`,
])('refuses %.40s', expression => {
  expect(() => evaluateExpression(expression, state)).toThrow(
    expect.objectContaining({ code: 'validation', message: expect.stringContaining(expression) }),
  )
})

describe('a path relative to the state', () => {
  test('reads members only', () => {
    expect(readStatePath('data.list[0]', state)).toBe(1)
    expect(readStatePath("['data']['count']", state)).toBe(3)
    expect(() => readStatePath('data.count > 1', state)).toThrow()
    expect(() => readStatePath('data.missing.inner', state)).toThrow()
  })
})

test('placeholders are filled in nested strings, and kept when the variable is missing', () => {
  const variables = { query: '$& "问"', none: null, empty: '', list: ['a', null, 2], flag: false }
  const params = {
    text: '${query}?${other}${none}|${empty}|${list}|${flag}',
    kept: ['${ query }', '$query', '${a-b}', '${toString}'],
    deep: [['${query}'], 3, { '${query}': '${empty}x', no: null }],
  }
  expect(interpolateParams(params, variables)).toEqual({
    text: '$& "问"?${other}${none}||a,,2|false',
    kept: ['${ query }', '$query', '${a-b}', '${toString}'],
    deep: [['$& "问"'], 3, { '${query}': 'x', no: null }],
  })
})
