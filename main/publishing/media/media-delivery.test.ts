// Runs the main process's media services against the real local service and a real database.
import { randomUUID } from 'node:crypto'
import { afterEach, expect, test, vi } from 'vitest'
import { STATIC_FALLBACK_INDUSTRIES } from '../../../common/industries'
import {
  detailOf,
  type MediaPlatformItem,
  type MediaPlatformQuery,
  ORDER_UNCONFIRMED,
  type PaymentTransactionRequest,
  PRICE_CHANGED,
} from '../../../common/media-delivery'
import { startTestService, temporaryFolder } from '../../../service/testing'
import { AppSettingsRepo } from '../../db/app-settings-repo'
import { BrandRepo } from '../../db/brand-repo'
import { ProductRepo } from '../../db/product-repo'
import { insertBrand, openTestDatabase } from '../../db/testing'
import { signIn } from '../../search/testing-searches'
import { createPublishRecords } from '../records/publish-records'
import { createMediaDelivery } from './media-delivery'

const INDUSTRIES = 'GET /api/v1/media-delivery/industries'
const PLATFORMS = 'GET /api/v1/media-delivery/platforms'
const STATUS = 'GET /api/v1/payment-transactions/:id'
const CREATE = 'POST /api/v1/media-delivery/payment-transactions'
const CLOSE = 'POST /api/v1/payment-transactions/:id/close'
const WINDOW_ORIGIN = 'https://window.example'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

async function setUp() {
  const clock = { aheadMs: 0 }
  const paths: string[] = []
  const onPaidUnseen = vi.fn()
  const service = await startTestService({
    now: () => Date.now() + clock.aheadMs,
    accessTokenSeconds: 7 * 86_400,
    pageOrigins: [WINDOW_ORIGIN],
    onRequest: ({ path, body }) => paths.push(`${path} ${body}`),
  })
  vi.stubEnv('VELMORA_SERVICE_URL', service.url)
  const userDataDir = temporaryFolder()
  const owner = await service.signUp('owner')
  signIn(userDataDir, owner)
  const db = openTestDatabase()
  const brandId = insertBrand(db, randomUUID())

  /** Creates the services anew on the same database, as a restart does. */
  function start() {
    const settlePayments = (): Promise<void> => media.payments.settleOpenPayments(onPaidUnseen)
    const records = createPublishRecords({ db, userDataDir, broadcast() {}, settlePayments })
    const media = createMediaDelivery({
      db,
      userDataDir,
      initFulfillment: (order, paidAt) => records.service.initToumeiFulfillment(order, paidAt),
      readSourceDistribution: async () => ({
        items: [
          { keyword: '都市家居周刊 ', weight: 20 },
          { keyword: '拆箱研究所', weight: 50 },
          { keyword: '都市家居周刊', weight: 30 },
        ],
      }),
    })
    return { ...media, sync: () => records.checker.syncToumeiDeliveryRecords() }
  }
  const media = start()

  async function order(
    expected_total_amount = '0.30',
    { payments } = media,
    options?: Partial<PaymentTransactionRequest>,
  ) {
    service.setMediumPrice('news-1', '0.10')
    service.setMediumPrice('news-6', '0.20')
    const preview = await media.catalogue.createArticlePreview({ title: '台灯', content: '正文' })
    const platform_codes = ['news-1', 'news-6']
    const transaction = await payments.createPaymentTransaction({
      ...options,
      brand_id: brandId,
      app_article_id: 'doc',
      article_title: '台灯',
      article_content: preview.preview_url,
      platform_codes,
      expected_total_amount,
      agreement_accepted: true,
      fulfillment: {
        article: { brand_id: brandId, app_article_id: 'doc', title: '台灯' },
        platforms: platform_codes.map(code => ({ code, name: code, resource_kind: 'news' })),
      },
    })
    const ticket = /name="ticket" value="(.+?)"/.exec(transaction.iframe_payment_html!)![1]
    const post = (path: string, origin: string, body = new URLSearchParams({ ticket })) =>
      fetch(service.url + path, { method: 'POST', headers: { origin }, body })
    return {
      ...transaction,
      post,
      pay: async () => (await post('/practice-cashier/pay', service.url)).text(),
    }
  }

  const settings = new AppSettingsRepo(() => db)
  return {
    service,
    onPaidUnseen,
    clock,
    db,
    settings,
    brandId,
    userDataDir,
    owner,
    media,
    start,
    order,
    requestsTo: (path: string) => paths.filter(line => line.includes(path)),
    openPayments: () => settings.keysStartingWith('media_delivery_payment_').length,
    statuses: () => db.prepare('SELECT status FROM geo_article_publishes ORDER BY publisher').pluck().all(),
  }
}

test('the dictionary falls back without the service, is cached, and is served stale while it is renewed', async () => {
  const { service, settings, media, start, requestsTo } = await setUp()
  for (const fault of [
    { status: 500 },
    { body: '{"news_channel_types":["甲"],"wmedia_industries":[" "]}' },
  ]) {
    service.misbehave(INDUSTRIES, { ...fault, times: 1 })
    expect(await media.industries.getIndustries()).toEqual(STATIC_FALLBACK_INDUSTRIES)
  }
  const [fetched] = await Promise.all([media.industries.getIndustries(), media.industries.getIndustries()])
  expect(await start().industries.getIndustries()).toEqual(fetched)
  expect(requestsTo('/industries')).toHaveLength(3)

  const store = (text: string) => settings.set('media_delivery_industries_cache_v2', text)
  const now = new Date().toISOString()
  for (const damaged of ['{', 'null', `{"news_channel_types":["甲"],"cached_at":"${now}"}`]) {
    store(damaged)
    expect(await start().industries.getIndustries()).toEqual({ ...fetched, cached_at: expect.any(String) })
  }
  for (const cached_at of ['2020-01-01T00:00:00Z', '2999-01-01T00:00:00Z']) {
    const stale = { news_channel_types: ['甲'], wmedia_industries: ['乙'], cached_at }
    store(JSON.stringify(stale))
    const { industries } = start()
    expect(await industries.getIndustries()).toEqual({ ...STATIC_FALLBACK_INDUSTRIES, ...stale })
    await expect.poll(async () => (await industries.getIndustries()).wmedia_industries).toContain('科技')
  }
})

test('pins belong to one brand and survive a restart, and a pin that cannot be stored fails', async () => {
  const { db, brandId, media, start } = await setUp()
  for (const code of ['a', 'b', 'c', 'b']) media.pins.togglePinnedPlatform(brandId, code)
  expect([brandId, 'other'].map(id => start().pins.getPinnedPlatforms(id))).toEqual([['a', 'c'], []])
  db.pragma('query_only = ON')
  expect(() => media.pins.togglePinnedPlatform(brandId, 'd')).toThrow('置顶操作失败')
})

test("the brand's own industry is recommended before those of its products", async () => {
  const { media, db, brandId } = await setUp()
  new BrandRepo(db).update(brandId, { industry: '历史' })
  new ProductRepo(db).create({ brand_id: brandId, name: '台灯', industry: '教育' })
  expect((await media.getRecommendedIndustries(brandId)).self_media.candidateIndustries).toEqual([
    '历史',
    '教育',
  ])
})

test('the service applies every filter, and lists pinned media before cited ones', async () => {
  const { media, brandId } = await setUp()
  const find = (query: Partial<MediaPlatformQuery>) =>
    media.catalogue.getPlatforms({ resource_kind: 'self_media', page_size: 100, ...query })
  const hours = (item: MediaPlatformItem) => detailOf(item)!.avg_publish_time_seconds! / 3600
  const filters: [Partial<MediaPlatformQuery>, (item: MediaPlatformItem) => unknown][] = [
    [{ keyword: ' 拾页号 ' }, item => item.self_media_detail!.platform === '拾页号'],
    [{ industry: '科技,教育' }, item => /科技|教育/.test(item.self_media_detail!.industry!)],
    [{ ai_platforms: 'f' }, item => detailOf(item)!.geo_rank_platform!.includes('f')],
    [{ fans_num_codes: '10000' }, item => item.self_media_detail!.fans_num_label === '500万+'],
    [{ publish_time_tier: '1h' }, item => hours(item) > 0 && hours(item) <= 1],
    [{ publish_time_tier: '3h' }, item => hours(item) > 0 && hours(item) <= 3],
    [{ publish_time_tier: 'gt24h' }, item => hours(item) > 24],
    [{ publish_time_tier: 'actual' }, item => hours(item) === 0],
  ]
  const all = [...(await find({})).items, ...(await find({ page_num: 2 })).items]
  expect((await find({})).total).toBe(all.length)
  for (const [query, matches] of filters) {
    const { items } = await find(query)
    expect(items.length).toBeGreaterThan(0)
    expect(items.length).toBeLessThan(all.length)
    expect(items).toEqual(all.filter(matches))
  }

  const sources = await media.sources.getRecommendedSourcePlatforms(brandId)
  expect(sources).toEqual(['拆箱研究所', '都市家居周刊'])
  const { items } = await find({
    resource_kind: 'news',
    pinned_ids: ' news-50 ,,',
    source_platforms: sources.join(),
  })
  expect(items.slice(0, 4).map(item => [item.code, item.is_pinned, item.is_source_recommended])).toEqual([
    ['news-50', true, false],
    ['news-2', false, true],
    ['news-3', false, true],
    ['news-1', false, false],
  ])
})

test('refusals of the catalogue get their codes and messages', async () => {
  const { service, media } = await setUp()
  for (const [fault, code, message] of [
    [{ status: 429 }, 'rate_limit_exceeded', '请求过于频繁，请稍后再试'],
    [{ status: 403, body: '{"error":"Rate Limit hit"}' }, 'rate_limit_exceeded', '请求过于频繁，请稍后再试'],
    [{ body: '{"code":1,"message":"频率太高"}' }, 'rate_limit_exceeded', '频率太高'],
    [{ status: 500, message: '维护中' }, 'external_api_error', '维护中'],
    [{ status: 502, body: '<html>' }, 'external_api_error', '获取媒体列表失败 (502)'],
    [{ body: '{"code":7}' }, 'external_api_error', '获取媒体列表失败 (7)'],
  ] as const) {
    service.misbehave(PLATFORMS, fault)
    await expect(media.catalogue.getPlatforms({ resource_kind: 'news' })).rejects.toMatchObject({
      code,
      message,
    })
  }
})

test('the catalogue may give its numbers as texts and its codes as numbers', async () => {
  const { service, media } = await setUp()
  const data = { items: [{ code: 71 }], total: '320', page_num: '2' }
  service.misbehave(PLATFORMS, { body: JSON.stringify({ code: '200', data }) })
  expect(await media.catalogue.getPlatforms({ resource_kind: 'news', pinned_ids: '71' })).toMatchObject({
    items: [{ code: '71', is_pinned: true }],
    total: 320,
    page_num: 2,
    page_size: 20,
  })
})

test('a preview is public for a week and shows the whole text without its scripts', async () => {
  const { media, clock } = await setUp()
  const content = '---\nQ: 问\n\n---\n正文<script>alert(1)</script><img src=x onerror="alert(2)">'
  const { preview_url } = await media.catalogue.createArticlePreview({ title: '<b>台灯', content })
  const reply = await fetch(preview_url)
  expect(reply.headers.get('content-security-policy')).toMatch(/img-src [^;]*https: http:/)
  const page = await reply.text()
  expect(page).toMatch(/Q: 问.*正文/s)
  expect(page).not.toMatch(/alert|<b>/)
  for (const [days, status] of [
    [6, 200],
    [8, 404],
  ]) {
    clock.aheadMs = days * 86_400_000
    expect((await fetch(preview_url)).status).toBe(status)
  }
})

test('an outdated total is refused with the current prices', async () => {
  const { order, openPayments } = await setUp()
  await expect(order('0.25')).rejects.toMatchObject({
    code: 'MEDIA_DELIVERY_PRICE_CHANGED',
    details: {
      current_total_amount: '0.30',
      changed_platforms: expect.arrayContaining([{ platform_code: 'news-6', current_price: '0.20' }]),
    },
  })
  expect(openPayments()).toBe(0)
})

test.each(['previews', 'payment-transactions'])(
  'a refusal of %s in a reply with the status 200 fails',
  async path => {
    const { service, order, openPayments } = await setUp()
    const body = '{"code":40001,"message":"文章含违禁词","data":null}'
    service.misbehave(`POST /api/v1/media-delivery/${path}`, { body })
    await expect(order()).rejects.toMatchObject({ code: '40001', message: '文章含违禁词' })
    expect(openPayments()).toBe(0)
  },
)

test('only the entry of the cashier accepts a null origin, and only with the ticket', async () => {
  const { service, order } = await setUp()
  const { post } = await order()
  const entry = await post('/practice-cashier', 'null')
  expect(entry.headers.get('content-security-policy')).toContain(`frame-ancestors ${WINDOW_ORIGIN}`)
  const source = await entry.text()
  expect(source).toContain('¥0.30')
  for (const [, path] of source.matchAll(/rel="stylesheet" href="(.+?)"/g))
    expect((await fetch(service.url + path)).status).toBe(200)
  expect((await post('/practice-cashier', 'null', new URLSearchParams({ ticket: 'guess' }))).status).toBe(404)
  expect((await post('/practice-cashier', 'https://other.example')).status).toBe(403)
  expect((await post('/practice-cashier/pay', 'null')).status).toBe(403)
})

test('a close that comes after the payment reports it and makes the records once', async () => {
  const { media, order, statuses, openPayments, requestsTo, onPaidUnseen } = await setUp()
  const { payment_id, pay } = await order()
  await Promise.all([pay(), pay()])
  expect((await media.payments.closePaymentTransaction(payment_id)).status).toBe('success')
  await media.sync()
  expect([statuses(), openPayments()]).toEqual([['pending', 'pending'], 0])
  expect([requestsTo('fulfillment'), onPaidUnseen.mock.calls]).toEqual([[], []])
})

test('a payment that nobody saw is recorded and told a day later, when the service and its account are back', async () => {
  const {
    service,
    clock,
    userDataDir,
    owner,
    start,
    order,
    statuses,
    openPayments,
    requestsTo,
    onPaidUnseen,
  } = await setUp()
  const { payment_id, pay } = await order()
  await pay()
  const reconnect = service.misbehave(STATUS, { status: 503 })
  await start().sync()
  reconnect()
  clock.aheadMs = 86_400_000

  signIn(userDataDir, await service.signUp('colleague'))
  await start().sync()
  expect([statuses(), requestsTo(payment_id).length]).toEqual([[], 1])
  await expect(start().payments.getPaymentTransaction(payment_id)).rejects.toMatchObject({
    code: 'not_found',
  })

  signIn(userDataDir, owner)
  for (let i = 0; i < 2; i++) await start().sync()
  expect([statuses(), openPayments()]).toEqual([['published', 'failed'], 0])
  expect(onPaidUnseen.mock.calls).toMatchObject([[{ article: { title: '台灯' } }]])
})

test('an order placed while the clock was days slow is followed after the clock is corrected', async () => {
  const { clock, media, order, statuses } = await setUp()
  clock.aheadMs = 10 * 86_400_000
  const { pay } = await order()
  await pay()
  await media.sync()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + clock.aheadMs })
  clock.aheadMs = 0
  await media.sync()
  clock.aheadMs = 3600_000
  await media.sync()
  expect(statuses()).toEqual(['published', 'failed'])
})

test.each(['expires', 'is closed by the sync after a failed close'])(
  'a code that %s cannot be paid',
  async end => {
    const { service, clock, media, order, statuses, openPayments } = await setUp()
    const { payment_id, pay, expires_in_seconds } = await order()
    expect(expires_in_seconds).toBeGreaterThan(800)
    expect(expires_in_seconds).toBeLessThanOrEqual(900)
    await media.sync()
    expect(openPayments()).toBe(1)
    if (end === 'expires') clock.aheadMs = 15 * 60_000
    else {
      service.misbehave(CLOSE, { status: 503, times: 1 })
      await expect(media.payments.closePaymentTransaction(payment_id)).rejects.toThrow()
    }
    await media.sync()
    expect(await pay()).toContain('交易已关闭')
    expect([statuses(), openPayments()]).toEqual([[], 0])
  },
)

test('over many dialogs, lost replies and restarts, one code is payable and each payment is recorded once', async () => {
  const { service, db, start, order, openPayments } = await setUp()
  let seed = 1
  const random = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % limit
  }
  let app = start()
  const codes: Awaited<ReturnType<typeof order>>[] = []
  const payableCodes = async () => {
    const pages = codes.map(async ({ post }) => (await post('/practice-cashier', service.url)).text())
    return (await Promise.all(pages)).filter(page => page.includes('模拟支付')).length
  }
  const paidOrders = new Set<string>()
  /** A dialog opens and asks for a code, sometimes while the last one is still asking. */
  async function askForCode() {
    const create = () => order('0.30', app, { may_repeat_order: random(2) === 0 })
    const replies = await Promise.allSettled(random(4) ? [create()] : [create(), create()])
    for (const reply of replies)
      if (reply.status === 'fulfilled' && reply.value.status !== 'success') codes.push(reply.value)
  }
  async function leave() {
    const code = codes.at(-1)
    if (code) await app.payments.closePaymentTransaction(code.payment_id).catch(() => {})
  }
  async function pay() {
    const code = codes.at(-1 - random(2))
    if ((await code?.pay())?.includes('已支付')) paidOrders.add(code!.order_id)
  }
  const restart = async () => void (app = start())
  const actions = [askForCode, askForCode, askForCode, pay, pay, leave, restart, () => app.sync()]
  for (let step = 0; step < 100; step++) {
    const faults = [{ breakOff: true }, { status: 503 }, undefined, undefined]
    const ends = [CREATE, CLOSE, STATUS].map(route => {
      const fault = faults[random(faults.length)]
      return fault && service.misbehave(route, fault)
    })
    await actions[random(actions.length)]()
    for (const end of ends) end?.()
    expect(await payableCodes()).toBeLessThanOrEqual(1)
  }

  await app.payments.closePaymentTransaction(codes.at(-1)!.payment_id)
  await app.sync()
  expect(paidOrders.size).toBeGreaterThan(3)
  expect(openPayments()).toBe(0)
  expect(
    db.prepare('SELECT order_id, count(*) AS media FROM geo_article_publishes GROUP BY 1 ORDER BY 1').all(),
  ).toEqual([...paidOrders].sort().map(order_id => ({ order_id, media: 2 })))
})

test.each([{ breakOff: true }, { status: 502, body: '<html>' }])(
  'an order whose reply is lost (%j) is not repeated unless the user knows of it',
  async fault => {
    const { service, order, start, requestsTo } = await setUp()
    service.misbehave(CREATE, { ...fault, times: 1 })
    for (const media of [start(), start()])
      await expect(order('0.30', media)).rejects.toMatchObject({ code: ORDER_UNCONFIRMED })
    expect(requestsTo('/payment-transactions')).toHaveLength(1)
    await order('0.30', start(), { may_repeat_order: true })
  },
)

test('an order whose ids the service writes as numbers is recorded and followed', async () => {
  const { service, order, media, requestsTo, statuses } = await setUp()
  const ids = { order_id: 71, order_no: 72, payment_id: 73, payment_no: 74 }
  const reply = (status: string) => ({
    body: JSON.stringify({ data: { ...ids, status, iframe_payment_html: 'name="ticket" value="1"' } }),
  })
  service.misbehave(CREATE, reply('pending'))
  service.misbehave(STATUS, reply('success'))
  expect(await order()).toMatchObject({ order_id: '71', payment_id: '73' })
  await media.sync()
  expect([statuses(), requestsTo('/orders')]).toEqual([
    ['pending', 'pending'],
    ['/api/v1/media-delivery/orders/71 '],
  ])
})

test('a code that cannot be closed prevents another order until it has expired', async () => {
  const { service, order } = await setUp()
  await order()
  for (const route of [CLOSE, STATUS]) service.misbehave(route, { status: 404 })
  await expect(order()).rejects.toMatchObject({ code: 'payment_not_closed' })
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 16 * 60_000 })
  await order()
})

test('an order that the service never received can be repeated at once', async () => {
  const { order } = await setUp()
  vi.stubEnv('VELMORA_SERVICE_URL', 'http://127.0.0.1:1')
  await expect(order()).rejects.toMatchObject({ code: 'network_error' })
})

test.each([
  [{ changed_platforms: [{ platform_code: 71, current_price: 2.5 }], current_total_amount: '2.5' }, '2.50'],
  [{ current_total_amount: '2.50' }, undefined],
  [{ changed_platforms: [], current_total_amount: '约 3 元' }, undefined],
])('the new prices %j give the total %s', async (detail, total) => {
  const { service, order } = await setUp()
  service.misbehave(CREATE, { body: JSON.stringify({ code: 409, message: PRICE_CHANGED, detail }) })
  const error = await order().catch(error => error)
  expect([error.code, error.details?.current_total_amount]).toEqual([PRICE_CHANGED, total])
})

test('orders paid since the last backup are recorded again after a restore, unlike deleted records', async () => {
  const { db, media, order, statuses, start } = await setUp()
  const { pay } = await order()
  await pay()
  await media.sync()
  const loseChanges =
    "DELETE FROM app_settings WHERE key LIKE 'media_delivery%'; DELETE FROM geo_article_publishes"
  db.exec(loseChanges)
  await start().sync()
  expect(statuses()).toEqual(['pending', 'pending'])
  db.exec('DELETE FROM geo_article_publishes')
  await start().sync()
  expect(statuses()).toEqual([])
})

test('a renamed article keeps its order', async () => {
  const { db, brandId, media, order } = await setUp()
  const { pay } = await order()
  for (const [brand, from, to] of [
    [brandId, 'doc', 'renamed'],
    ['other', 'renamed', 'wrong'],
    [brandId, 'other', 'wrong'],
  ])
    media.payments.follow(brand, new Map([[from, to]]))
  await pay()
  await media.sync()
  expect(db.prepare('SELECT DISTINCT doc_id FROM geo_article_publishes').pluck().all()).toEqual(['renamed'])
})

test('the payment of a deleted brand is forgotten', async () => {
  const { db, media, order, openPayments } = await setUp()
  await order()
  db.exec('DELETE FROM brands')
  await media.sync()
  expect(openPayments()).toBe(0)
})
