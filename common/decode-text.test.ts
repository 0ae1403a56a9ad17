import { expect, test } from 'vitest'
import { decodeText } from './decode-text'

test.each([
  ['UTF-8 with its mark', Buffer.from('\ufeff中文'), '\ufeff中文'],
  ['GBK', Buffer.from('d6d0cec4', 'hex'), '中文'],
  ['UTF-16', Buffer.from('\ufeff中文', 'utf16le'), '中文'],
  [
    'UTF-8 that was cut off and whose bytes are valid GB18030',
    Buffer.from('禾烛成立于2019年').subarray(0, -1),
    '禾烛成立于2019\ufffd',
  ],
  [
    'UTF-8 that was cut off',
    Buffer.from('第一行\n第二行\n第三行').subarray(0, -1),
    '第一行\n第二行\n第三\ufffd',
  ],
])('decodes %s', (_, bytes, text) => {
  expect(decodeText(bytes)).toBe(text)
})
