import { expect, test } from 'vitest'
import { decodeMessage, encodeMessage } from './binary-format'

test('messages keep every value that JSON has, and bytes', () => {
  const values = [
    0,
    23,
    24,
    255,
    256,
    70_000,
    2 ** 31,
    -1,
    -300,
    0.5,
    1.7e9,
    true,
    false,
    null,
    '',
    '"按钮" 🙂',
  ]
  const message = {
    id: 7,
    params: { values, picture: Buffer.from([0, 255]), rest: {}, long: '中'.repeat(9000) },
  }
  expect(decodeMessage(encodeMessage({ ...message, sessionId: undefined }))).toEqual(message)
})

test('reads what the engine writes differently: texts in UTF-16, and numbers of one or two bytes', () => {
  const message = 'd8185a00000013bf 6161 442d4e8765 6162 181e 6163 190100 ff'
  expect(decodeMessage(Buffer.from(message.replaceAll(' ', ''), 'hex'))).toEqual({ a: '中文', b: 30, c: 256 })
})
