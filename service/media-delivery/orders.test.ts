import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import { fetchWithLocalhost } from '../../common/localhost-fetch'
import { callApi, startTestService, temporaryFolder, visibleText } from '../testing'

const newOrder = {
  id: 'order-1',
  articleTitle: '<台灯>',
  articleHtml: '<p>正文</p>',
  amount: '0.30',
  media: [
    { code: 'a', name: '甲报', price: '0.10', publication: 'review' },
    { code: 'b', name: '乙报', price: '0.20', publication: 'review', rejection: '内容不符' },
  ],
}

test('an order is delivered once, and only a published placement has a page', async () => {
  let time = Date.parse('2026-03-01T08:00:00Z')
  const service = await startTestService({ now: () => time, settings: { DELIVERY_STEP_SECONDS: '1' } })
  const { accountId, access_token: token } = await service.signUp('owner')
  const order = service.putOrder(accountId, newOrder)
  expect(service.putOrder(accountId, newOrder)).toEqual(order)
  const pageUrls = order.items.map(
    item => `http://review.localhost:${new URL(service.url).port}/placements/${item.item_no}`,
  )
  const pageStatuses = () => Promise.all(pageUrls.map(async url => (await fetchWithLocalhost(url)).status))
  expect(await pageStatuses()).toEqual([404, 404])

  const stateAfter = async (ms: number) => {
    time += ms
    const { data } = await callApi(service, 'v1/media-delivery/orders/order-1', { token })
    return [data.progress, ...data.items.map((item: any) => item.delivery_result)]
  }
  expect(await stateAfter(500)).toEqual(['delivering', 'pending', 'pending'])
  expect(await stateAfter(1000)).toEqual(['delivering', 'processing', 'processing'])
  time += 2500
  expect((await callApi(service, 'v1/media-delivery/orders/order-1', { token })).data).toMatchObject({
    progress: 'completed',
    items: [
      { delivery_result: 'success', publish_url: pageUrls[0] },
      { delivery_result: 'failed', publish_url: null, failure_message: '内容不符' },
    ],
  })
  expect(await pageStatuses()).toEqual([200, 404])
  expect(await (await fetchWithLocalhost(pageUrls[0])).text()).toMatch(
    /&lt;台灯&gt;.*甲报 <time datetime="2026-03-01".*<p>正文<\/p>/s,
  )
})

test('only its owner sees an order, the latest first, and signing in leads back to it', async () => {
  let time = Date.parse('2026-03-01T20:00:00Z')
  const service = await startTestService({ now: () => time })
  const [owner, other] = await Promise.all([service.signUp('owner'), service.signUp('other')])
  const { order_no } = service.putOrder(owner.accountId, newOrder)
  time += 50 * 60_000
  service.putOrder(owner.accountId, { ...newOrder, id: 'order-2', articleTitle: '后来的文章' })
  expect(
    (await callApi(service, 'v1/media-delivery/orders/order-1', { token: other.access_token })).status,
  ).toBe(404)

  const orders = '/dashboard/account/media-delivery'
  const note = '练习订单没有真实扣款，文章只出现在这台电脑的练习网站上'
  const request = (path: string, init?: RequestInit) =>
    fetch(service.url + path, { redirect: 'manual', ...init })
  async function signIn(name: string, path: string) {
    const { headers } = await request(path, {
      method: 'POST',
      body: new URLSearchParams({ name, password: 'correct horse' }),
    })
    const read = async (path: string) =>
      visibleText(
        await (await request(path, { headers: { Cookie: headers.get('set-cookie')!.split(';')[0] } })).text(),
      )
    return {
      next: headers.get('location'),
      list: await read(orders),
      detail: await read(`${orders}/order-1`),
    }
  }
  expect(await signIn('owner', (await request(`${orders}/order-1`)).headers.get('location')!)).toEqual({
    next: `${orders}/order-1`,
    list: `媒体订单 后来的文章 2026-03-02 04:50 2 家媒体 ¥0.30 出稿中 <台灯> 2026-03-02 04:00 2 家媒体 ¥0.30 已完结 ${note}`,
    detail:
      `<台灯> 订单号${order_no} 支付时间2026-03-02 04:00 金额¥0.30 状态已完结 ${note}` +
      ' 媒体 甲报 查看文章 ¥0.10 已发布 乙报 内容不符 ¥0.20 发布失败',
  })
  expect(await signIn('other', '/dashboard/login?next=//elsewhere.example')).toEqual({
    next: '/dashboard',
    list: expect.stringContaining('还没有订单'),
    detail: expect.stringContaining('没有这笔订单'),
  })
})

test('a checkout that nobody paid keeps its status, but not its article', async () => {
  const dataFolder = temporaryFolder()
  const first = await startTestService({ dataFolder })
  const { access_token: token } = await first.signUp('lin')
  first.setMediumPrice('news-1', '1.00')
  const { data } = await callApi(first, 'v1/media-delivery/payment-transactions', {
    token,
    json: {
      brand_id: 'brand',
      app_article_id: 'doc',
      article_title: '台灯',
      article_content: '未付款的正文',
      platform_codes: ['news-1'],
      expected_total_amount: '1.00',
      agreement_accepted: true,
    },
  })
  const db = new Database(join(dataFolder, 'service.db'), { readonly: true })
  const isArticleStored = () =>
    String(db.prepare('SELECT order_json FROM media_payments').pluck().get()).includes('未付款的正文')
  expect(isArticleStored()).toBe(true)

  const later = await startTestService({ dataFolder, now: () => Date.now() + 16 * 60_000 })
  const path = `v1/payment-transactions/${data.payment_id}`
  expect((await callApi(later, path, { token })).data).toMatchObject({ status: 'closed', amount: '1.00' })
  expect(isArticleStored()).toBe(false)
  db.close()
})

test('the links of every medium lead to a page', async () => {
  const service = await startTestService()
  const { access_token: token } = await service.signUp('lin')
  const links = new Set<string>()
  for (const kind of ['news', 'self_media']) {
    const query = `resource_kind=${kind}&page_size=100`
    const { data } = await callApi(service, `v1/media-delivery/platforms?${query}`, { token })
    for (const { news_detail, self_media_detail } of data.items) {
      const { entrance_link, case_link = entrance_link } = news_detail ?? self_media_detail
      links.add(entrance_link).add(case_link)
    }
  }
  const replies = await Promise.all([...links].map(link => fetchWithLocalhost(link)))
  expect(replies.filter(({ status }) => status !== 200).map(({ url }) => url)).toEqual([])
  expect(links.size).toBeGreaterThan(4)
})
