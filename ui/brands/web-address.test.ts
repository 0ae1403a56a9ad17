import { expect, test } from 'vitest'
import { validateAndGetUrl } from './web-address'

test.each([
  [' www.liye.example ', 'https://www.liye.example'],
  ['HTTPS://Liye.example/A', 'HTTPS://Liye.example/A'],
  ['localhost:3000', 'https://localhost:3000'],
  ['127.0.0.1', 'https://127.0.0.1'],
  ['liye', undefined],
  ['  ', undefined],
  ['ftp://liye.example', undefined],
  ['mailto:a@b.com', undefined],
  ['me@example.com', undefined],
  ['liye.example，ahe.example', undefined],
  ['53', undefined],
  ['9.9', undefined],
  ['快来看吧。', undefined],
])('%j is accepted as %s', (typed, formattedUrl) => {
  expect(validateAndGetUrl(typed)).toEqual(
    formattedUrl ? { isValid: true, formattedUrl } : { isValid: false },
  )
})
