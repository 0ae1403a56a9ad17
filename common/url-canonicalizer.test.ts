import { expect, test } from 'vitest'
import { generateChannelName, normalizeDomain, UrlCanonicalizer } from './url-canonicalizer'

const same = null
const idless = null
const emptyHash = 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855'

const cases: [input: string, canonicalUrl: string | null, rootDomain: string, contentId: string | null][] = [
  [
    'http://www.example.com/news/2024/0115/a1b2c3d4e5f6a7b8.html?utm_source=feed&id=778899#comments',
    'https://example.com/news/2024/0115/a1b2c3d4e5f6a7b8.html?id=778899',
    'example.com',
    'a1b2c3d4e5f6a7b8',
  ],
  [
    'm.example.com/article/20240115?from=timeline',
    'https://example.com/article/20240115?from=timeline',
    'example.com',
    idless,
  ],
  [
    'https://news.example.com.cn/c/2024-01-15/doc-abcdefghij1234567.shtml',
    'https://example.com.cn/c/2024-01-15/doc-abcdefghij1234567.shtml',
    'example.com.cn',
    'abcdefghij1234567',
  ],
  [
    'https://example.com/a/item12345678/?page=2&sessionid=abc&ref=home',
    'https://example.com/a/item12345678?page=2',
    'example.com',
    '12345678',
  ],
  ['https://mp.example.com/s/AbCdEfGhIjKlMnOpQrStUv', same, 'example.com', 'AbCdEfGhIjKlMnOpQrStUv'],
  [
    'https://bbs.example.com/viewthread.php?tid=123456&extra=page%3D1&utm_medium=social',
    'https://bbs.example.com/viewthread.php?tid=123456',
    'example.com',
    '123456',
  ],
  [
    'https://example.com/show?page=3&Article_ID=42&id=7',
    'https://example.com/show?article_id=42&id=7&page=3',
    'example.com',
    idless,
  ],
  ['https://example.com/list?id=202401', same, 'example.com', idless],
  ['https://example.com/list?id=1234', same, 'example.com', '1234'],
  ['https://example.com/list?id=123', same, 'example.com', idless],
  ['https://example.com/forum?thread_id=98765', same, 'example.com', idless],
  ['https://example.com/search?q=shoes&utm_source=x', same, 'example.com', idless],
  ['https://example.com/user/profile/12345678', same, 'example.com', idless],
  ['https://example.com/p/2024-0115', same, 'example.com', idless],
  ['https://example.com/p/12-3456', same, 'example.com', '12-3456'],
  ['https://example.com/news/a_12345_AbCdEfGhIjKlMn', same, 'example.com', 'AbCdEfGhIjKlMn'],
  [
    'https://example.com/posts/3F2504E0-4F89-11D3-9A0C-0305E82C3301',
    same,
    'example.com',
    '3f2504e0-4f89-11d3-9a0c-0305e82c3301',
  ],
  ['https://example.com/archive/2024', same, 'example.com', '2024'],
  [
    'http://192.168.0.10:8080/doc/view?docid=A1b2C3d4',
    'https://192.168.0.10/doc/view?docid=A1b2C3d4',
    '192.168.0.10',
    'A1b2C3d4',
  ],
  ['https://m.news.example.com/a//b/', 'https://example.com/a/b', 'example.com', idless],
  [
    'https://example.com/s?__biz=MzA5&mid=2650&idx=1&sn=3f2a9c1b&chksm=ab',
    'https://example.com/s?__biz=MzA5&idx=1&mid=2650&sn=3f2a9c1b',
    'example.com',
    '3f2a9c1b',
  ],
  ['https://example.com:8443/a?#top', 'https://example.com/a', 'example.com', idless],
  ['https://www.example.com', 'https://example.com/', 'example.com', idless],
  ['https://example.com/文章/12345', 'https://example.com/%E6%96%87%E7%AB%A0/12345', 'example.com', '12345'],
  ['https://news.example/x', same, 'news.example', idless],
  ['Not A Url#x', 'not a url', '', idless],
  [' \t\n', '', '', idless],

  ['https://m.com/a', 'https://com/a', 'm.com', idless],
  ['https://mp.weixin.qq.com/s/x', same, 'weixin.qq.com', idless],
  ['https://space.bilibili.com/12345678', same, 'bilibili.com', idless],
  ['https://someone.github.io/post', same, 'github.io', idless],
  ['https://example.com/a?ID=Ab12cd34', 'https://example.com/a?id=Ab12cd34', 'example.com', 'Ab12cd34'],
  ['https://example.com/a?id=a%20b1234', 'https://example.com/a?id=a+b1234', 'example.com', idless],
  [
    'https://user:pass@example.com/v123456.html?ref=x',
    'https://user:pass@example.com/v123456.html',
    'example.com',
    '123456',
  ],
]

test.each(cases)('canonicalize %s', (input, canonicalUrl, rootDomain, contentId) => {
  expect(UrlCanonicalizer.canonicalize(input)).toEqual({
    canonicalUrl: canonicalUrl ?? input,
    canonicalHash: expect.stringMatching(/^[\da-f]{64}$/),
    rootDomain,
    contentId,
  })
})

test.each(['aid', 'docid', 'news_id'])(
  'articles that differ only in the parameter %s are told apart',
  key => {
    const url = `https://example.com/view.php?${key}=123456`
    expect(UrlCanonicalizer.canonicalize(`${url}&page=2&extra=1`)).toMatchObject({
      canonicalUrl: expect.stringContaining(`${key}=123456`),
      contentId: '123456',
    })
  },
)

test('the hash belongs to the canonical form', () => {
  const hashOf = (url: string | null) => UrlCanonicalizer.canonicalize(url).canonicalHash
  expect(hashOf(null)).toBe(emptyHash)
  expect(hashOf('http://www.example.com/a/?utm_source=x&id=1#top')).toBe(hashOf('m.example.com/a?id=1'))
  expect(hashOf('https://example.com/')).toBe(
    '0f115db062b7c0dd030b16878c99dea5c354b49dc37b38eb8846179c7783e9d7',
  )
})

test('a channel is named after the domain of its address', () => {
  expect(normalizeDomain('https://www.News.Example.com.cn/x')).toBe('example.com.cn')
  expect(normalizeDomain('http://localhost:3000')).toBe('localhost')
  expect(() => normalizeDomain('example.com/a')).toThrow(TypeError)
  expect(['example.com', ''].map(generateChannelName)).toEqual(['Example.com', ''])
})
