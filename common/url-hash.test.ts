import { hash } from 'node:crypto'
import { expect, test } from 'vitest'
import { computeUrlHash } from './url-hash'

test.each([
  ['http://WWW.Site.cn/Path?ID=1#part', 'https://site.cn/path?id=1'],
  ['https://site.cn/?utm_source=a&id=1&utm_medium=b', 'https://site.cn/?id=1'],
  ['https://site.cn/?utm_id=1', 'https://site.cn/'],
  ['https://site.cn/?utm_other=1&x', 'https://site.cn/?utm_other=1&x'],
  // Several tracking parameters in a row leave an extra "&", which the stored hashes include too.
  ['https://site.cn/?a&utm_source=1&utm_medium=2&utm_term=3&utm_id=4&b', 'https://site.cn/?a&&b'],
])('%s is hashed as %s', (url, text) => {
  expect(computeUrlHash(url)).toBe(hash('sha256', text))
})
