import { expect, test } from 'vitest'
import { fetchPageTitle, resolveCheckUrl } from './page-title'
import { startSite } from './testing'

const inGbk = (head: string) =>
  Buffer.concat([Buffer.from(`${head}<title>`), Buffer.from('cca8b5c6', 'hex'), Buffer.from('</title>')])

test.each([
  ['GBK named in the header', 200, 'text/html; charset=GBK', inGbk(''), '台灯'],
  [
    'GBK named in the page',
    200,
    'text/html',
    inGbk('<meta http-equiv=content-type content="text/html; charset=gb2312">'),
    '台灯',
  ],
  ['GBK named nowhere', 200, 'text/html', inGbk(''), '台灯'],
  ['an unknown character set', 200, 'text/html; charset=none', '<title>台灯</title>', '台灯'],
  [
    'entities and line breaks',
    200,
    'text/html',
    '<TITLE id=t>\n A &amp;\n &#x53f0;&mdash;</TITLE>',
    'A & 台—',
  ],
  [
    'decoys before the title',
    200,
    'text/html',
    '<!--<title>a</title>--><script>"<title>b</title>"</script><svg><title>c</title></svg><title>台灯</title>',
    '台灯',
  ],
  [
    'only a sharing title',
    200,
    'text/html',
    '<title></title><meta content="台灯" property="og:title">',
    '台灯',
  ],
  ['a tag that repeats its name without end', 200, 'text/html', `<meta ${'og:title'.repeat(500_000)}`, null],
  ['no title', 200, 'text/html', '<h1>台灯</h1>', null],
  ['an error status', 403, 'text/html', '<title>Forbidden</title>', null],
  ['no HTML', 200, 'application/pdf', '<title>台灯</title>', null],
])('the title of a page with %s', async (_, status, type, body, title) => {
  const url = await startSite((_, response) => response.writeHead(status, { 'Content-Type': type }).end(body))
  expect(await fetchPageTitle({ url })).toBe(title)
})

test('a page is asked for by a computer, unless its check target is the page for telephones', async () => {
  const url = await startSite(({ headers }, response) =>
    response.end(`<title>${/iPhone/.test(headers['user-agent']!) ? '手机版' : '网页版'}</title>`),
  )
  const { userAgent } = resolveCheckUrl({ publisher: 'toutiaohao', platform_article_id: '34' })
  expect([await fetchPageTitle({ url }), await fetchPageTitle({ url, userAgent })]).toEqual([
    '网页版',
    '手机版',
  ])
})

test('a title is found in a page that never ends', async () => {
  const url = await startSite((_, response) => response.write(`<title>台灯</title>${'灯'.repeat(2_000_000)}`))
  expect(await fetchPageTitle({ url })).toBe('台灯')
})

test('a page that never ends times out, and one that cannot be reached fails', async () => {
  const url = await startSite((_, response) => response.write('<html>'))
  await expect(fetchPageTitle({ url }, 200)).rejects.toMatchObject({ code: 'timeout' })
  await expect(fetchPageTitle({ url: 'http://news.localhost:1/' })).rejects.toMatchObject({
    code: 'network_error',
  })
})

test.each([
  ['toutiaohao', 'https://a.cn/article/12/', '34', /\/i34\/$/, true],
  ['toutiaohao', 'https://a.cn/item/article/12/', null, /\/i12\/$/, true],
  ['toutiaohao', 'https://a.cn/item', null, /a.cn\/item$/, false],
  ['zhihu', 'https://a.cn/article/12', '34', /a.cn\/article\/12$/, false],
])('the check target of %s at %s', (publisher, publish_url, platform_article_id, url, isMobile) => {
  const target = resolveCheckUrl({ publisher, publish_url, platform_article_id })
  expect(target.url).toMatch(url)
  expect(/iPhone/.test(target.userAgent ?? '')).toBe(isMobile)
})
