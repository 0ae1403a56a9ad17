import { expect, test } from 'vitest'
import { indentJson } from './code/indent-json'
import { chooseView } from './file-types'
import { EmbeddedPictures } from './markdown/embedded-pictures'
import { parseCsv } from './parse-csv'
import { findTextLineRange, parseLineRange } from './selection/line-range'

test.each([
  ['md', '# a', 'text', 'markdown'],
  ['markdown', '# a', 'text', 'code_text'],
  ['csv', 'a,b', 'text', 'csv_sheet'],
  ['md', 'blob:a', 'binary', 'fallback_binary'],
  ['xlsx', 'blob:a', 'binary', 'fallback_binary'],
  ['png', 'blob:a', 'binary', 'image_viewer'],
  ['pdf', new ArrayBuffer(1), 'binary', 'fallback_binary'],
  ['docx', new ArrayBuffer(1), 'binary', 'docx_viewer'],
] as const)('a %s file with %o as %s opens in %s', (fileType, content, contentType, view) => {
  expect(chooseView(fileType, { content, contentType })).toBe(view)
})

test('embedded pictures are hidden while their document is edited', () => {
  const pictures = new EmbeddedPictures()
  const text = '![](data:image/png;base64,iVBO+/==) ![](data:image/svg+xml;base64,PHN2)'
  const hidden = pictures.hide(text)
  expect([pictures.restore(hidden), hidden.match(/iVBO|PHN2/)]).toEqual([text, null])
})

test('line targets', () => {
  const read = (target: string) => Object.values(parseLineRange(target) ?? {}).join()
  expect(['l7', '12-20', 'L12~L20', '20-12'].map(read)).toEqual(['7,7', '12,20', '12,20', '20,12'])
  expect(['L12:20', 'L 12', '', 'abc'].map(read)).toEqual(['', '', '', ''])
})

test.each([
  { rule: 'across lines with markup', selected: '标题\n粗体 链接', offset: 0, lines: [1, 3] },
  { rule: 'at the nearest of two places', selected: '重复', offset: 30, lines: [6, 6] },
  { rule: 'by its first line when the rest differs', selected: '中间\n没有', offset: 0, lines: [5, 5] },
  { rule: 'nowhere', selected: '没有', offset: 0, lines: [] },
])('rendered text is found $rule', ({ selected, offset, lines }) => {
  const text = '# 标题\n\n- **粗体** [链接](a)\n重复\n中间\n重复'
  expect(Object.values(findTextLineRange(text, selected, offset, true) ?? {})).toEqual(lines)
})

test('CSV keeps quoted commas and empty cells, and drops blank lines', () => {
  expect(parseCsv('\ufeffa, "b,c" ,d\r\n \r\n,\n')).toEqual([
    ['a', 'b,c', 'd'],
    ['', ''],
  ])
})

test('JSON is indented without touching its values', () => {
  const value = { a: [1, { b: '{"x": [, \\' }], c: {}, d: [] }
  expect(indentJson(JSON.stringify(value))).toBe(JSON.stringify(value, null, 2))
  expect(indentJson('[12345678901234567890,1.0]')).toBe('[\n  12345678901234567890,\n  1.0\n]')
  expect(indentJson('{a:1}')).toBe('{a:1}')
})
