import { expect, test } from 'vitest'
import { assertWritableFileName, fileNameFromTitle } from './file-names'

test.each([
  ['哪个牌子好？2026', '哪个牌子好？2026'],
  ['a/b\\c?d:e*f"g<h>i|j\0', 'a_b_c_d_e_f_g_h_i_j_'],
  [' .first\nsecond... ', 'first second'],
  ['con.v2', '_con.v2'],
  ['console', 'console'],
  ['..', '未命名'],
  ['😀'.repeat(100), '😀'.repeat(50)],
])('the title %j becomes a name that Windows accepts', (title, name) => {
  expect(fileNameFromTitle(title)).toBe(name)
  expect(() => assertWritableFileName(`${name}.md`, 'win32')).not.toThrow()
})

test.each([
  ['why?.md', '不能包含'],
  ['*.md', '不能包含'],
  ['a:b', '不能包含'],
  ['notes.', '不能以句点或空格结尾'],
  ['CON', '保留的名称'],
  ['lpt1.txt', '保留的名称'],
])('%s is refused on Windows only', (name, reason) => {
  expect(() => assertWritableFileName(name, 'win32')).toThrow(reason)
  expect(() => assertWritableFileName(name, 'linux')).not.toThrow()
})

test('a long Chinese name is refused only where the system counts its bytes', () => {
  const name = '长'.repeat(90)
  expect(() => assertWritableFileName(name, 'linux')).toThrow('名称太长')
  expect(() => assertWritableFileName(name, 'darwin')).not.toThrow()
})
