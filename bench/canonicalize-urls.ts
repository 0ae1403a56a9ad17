import { hash } from 'node:crypto'
import { getDomain } from 'tldts'
import { UrlCanonicalizer } from '../common/url-canonicalizer'
import { fastest } from './support/figures'
import { report } from './support/report'

const paths = [
  'news/2024/0115/a1b2c3d4e5f6a7b8.html?utm_source=feed&id=7788#comments',
  'a/item12345678/?page=2&sessionid=abc&ref=home',
  's?__biz=MzA5&mid=2650&idx=1&sn=3f2a9c1b&chksm=ab',
  'question/12345678/answer/87654321',
  '文章/家用净水器的长期使用体验',
]

export default async function canonicalizeUrls() {
  const urls = Array.from(
    { length: 100_000 },
    (_, i) =>
      `https://${['www.', 'm.', 'news.', ''][i % 4]}site${i % 5000}.com.cn/${i}/${paths[i % paths.length]}`,
  )
  const bare = fastest(() => urls.forEach(url => [getDomain(new URL(url).hostname), hash('sha256', url)]))
  const whole = fastest(() => urls.forEach(url => UrlCanonicalizer.canonicalize(url)))
  report('100,000 URLs canonicalised', `${whole.toFixed(0)} ms`)
  report(
    'bare parsing, suffix look-up and SHA-256',
    `${bare.toFixed(0)} ms (${(whole / bare).toFixed(1)} times)`,
  )
}
