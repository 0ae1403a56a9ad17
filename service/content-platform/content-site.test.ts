import { expect, test } from 'vitest'
import { fetchWithLocalhost } from '../../common/localhost-fetch'
import { practiceContentPlatforms } from '../../common/practice-content-platforms'
import { startTestService, visibleText } from '../testing'

async function openSite(needsReview: boolean) {
  let time = Date.now()
  const service = await startTestService({ now: () => time })
  const { host } = practiceContentPlatforms.find(platform => platform.needsReview === needsReview)!
  const url = `http://${host}:${new URL(service.url).port}`
  const signUp = async (name: string) => {
    const body = new URLSearchParams({ name, password: 'lamp on the desk' }).toString()
    const reply = await fetchWithLocalhost(`${url}/signup`, { method: 'POST', body, redirect: 'manual' })
    return reply.headers.get('set-cookie')!.split(';')[0]
  }
  return {
    signUp,
    pass: (ms: number) => void (time += ms),
    visit: (path: string, cookie = '') => fetchWithLocalhost(url + path, { headers: { cookie } }),
    async post(path: string, cookie: string, body: string, type = 'application/json') {
      const headers = { cookie, 'content-type': type }
      const reply = await fetchWithLocalhost(`${url}/api/${path}`, { method: 'POST', headers, body })
      return { status: reply.status, ...((await reply.json()) as { message: string; data: any }) }
    },
  }
}
const draft = { title: '台灯', content: '正文', tags: ['护眼'], covers: [] as string[] }

test('an article is refused for its length, its covers and a missing sign-in, with the reason', async () => {
  const { signUp, post } = await openSite(false)
  const cookie = await signUp('林林')
  const reply = async (changes: object, as = cookie) => {
    const { status, message } = await post('articles', as, JSON.stringify({ ...draft, ...changes }))
    return `${status} ${message}`
  }
  expect(await reply({ title: '长'.repeat(200), content: '长'.repeat(500_000) })).toBe('200 ok')
  expect(await reply({ title: ' ' })).toBe('422 标题需要 1 到 200 个字符')
  expect(await reply({ title: '长'.repeat(201) })).toBe('422 标题需要 1 到 200 个字符')
  expect(await reply({ content: ' ' })).toBe('422 正文不能为空')
  expect(await reply({ content: '长'.repeat(500_001) })).toBe('422 正文不能超过 500000 个字符')
  expect(await reply({ covers: Array(99).fill('/pictures/a') })).toMatch(/^422 最多只能有 \d 张封面$/)
  expect(await reply({ covers: ['https://a.cn/b.png'] })).toMatch(/^400 /)
  expect(await reply({}, '')).toMatch(/^401 请先登录/)
})

test('an article under review is shown to its author only, and to everybody a minute later', async () => {
  const { signUp, post, visit, pass } = await openSite(true)
  const [author, other] = [await signUp('林林'), await signUp('小王')]
  const { data } = await post('articles', author, JSON.stringify(draft))
  const read = async (path: string, cookie: string) =>
    visibleText(await (await visit(path, cookie)).text())!.includes('正文')
  const preview = visibleText(await (await visit(data.previewUrl, author)).text(), 'article')
  expect(preview).toMatch(/^台灯 林林 \d{4}-\d\d-\d\d 审核中 正文 护眼$/)
  const readers = () =>
    Promise.all([read(data.previewUrl, author), read(data.previewUrl, other), read(data.url, author)])
  expect(await readers()).toEqual([true, false, false])
  pass(60_000)
  expect(await readers()).toEqual([true, true, true])
})

test('a picture keeps its type, but can run no script', async () => {
  const { signUp, post, visit } = await openSite(false)
  const cookie = await signUp('林林')
  const { data } = await post('pictures', cookie, '<svg/>', 'image/svg+xml')
  const picture = await visit(data.url)
  expect([await picture.text(), picture.headers.get('content-type')]).toEqual(['<svg/>', 'image/svg+xml'])
  expect(picture.headers.get('content-security-policy')).toBe('sandbox')
  expect((await post('pictures', cookie, 'text', 'text/plain')).status).toBe(415)
  expect((await post('pictures', '', '<svg/>', 'image/svg+xml')).status).toBe(401)
})
