import type { ServerResponse } from 'node:http'
import { afterEach, expect, test, vi } from 'vitest'
import { startTestService } from '../../../service/testing'
import { setActiveAccountId } from '../../accounts/active-account'
import { TokenStore } from '../../accounts/token-store'
import { registerPublishRecordRequests } from '../../ipc/publish-record-requests'
import { createTestApplication } from '../../ipc/testing'
import { fetchPageTitle } from './page-title'
import { isTitleMatch } from './review-rules'
import {
  brandId,
  daysAgo,
  openTestRecords,
  paidOrder,
  startSite,
  storeAnswer,
  TITLE,
  titleFromPath,
} from './testing'

afterEach(() => void vi.unstubAllEnvs())

test('a paid order is followed to its end, and each change is announced once', async () => {
  const testRecords = openTestRecords()
  const { db, userDataDir, service, checker, announced } = testRecords
  let elapsedMs = 0
  const start = Date.now()
  const online = await startTestService({ now: () => start + elapsedMs })
  vi.stubEnv('VELMORA_SERVICE_URL', online.url)
  const { accountId, access_token } = await online.signUp('owner')
  const { application, ask } = createTestApplication()
  registerPublishRecordRequests(application.ipc, testRecords, { read: async () => undefined as never })
  const media = [{ code: 'a' }, { code: 'b' }, { code: 'c', rejection: '内容不符' }]
  const order = online.putOrder(accountId, {
    articleTitle: TITLE,
    articleHtml: '',
    amount: '3.00',
    media: media.map(medium => ({ ...medium, name: medium.code, price: '1.00' })),
  })
  service.initToumeiFulfillment(paidOrder(order.id, 'a', 'b', 'c'))
  storeAnswer(db, [['http://news.localhost/reprint', TITLE]])
  expect(await checker.syncToumeiDeliveryRecords()).toEqual({
    ordersChecked: 1,
    itemsUpdated: 0,
    statusChanges: [],
  })

  setActiveAccountId(userDataDir, accountId)
  new TokenStore(userDataDir, accountId).setAccessToken(access_token)
  online.misbehave('GET /api/v1/media-delivery/orders/:id', { body: '{"code":500}', times: 1 })
  expect(await checker.syncSingleOrder(order.id)).toMatchObject({ ordersChecked: 0 })
  for (const seconds of [0, 20, 30, 60, 100, 200]) {
    elapsedMs = seconds * 1000
    const sync = () => checker.syncToumeiDeliveryRecords(undefined, order.id)
    const askedByUser = () => ask('media-delivery:sync-orders', { orderId: order.id })
    const [single, repeated, joined] = await Promise.all([sync(), sync(), askedByUser(), checker.checkAll()])
    expect([single.items?.length, repeated.ordersChecked, joined.data]).toEqual([3, 0, single])
  }

  expect(announced.map(changes => changes.map(change => `${change.mediaName} ${change.newStatus}`))).toEqual([
    ['a processing', 'b processing', 'c processing'],
    ['a published'],
    ['b published', 'c failed'],
  ])
  const { items } = service.listByBrand({ brandId, page: 1, pageSize: 10 })
  const failed = items.find(item => item.status === 'failed')!
  expect(announced.at(-1)![1]).toEqual({
    id: failed.id,
    brandId,
    orderId: order.id,
    orderNo: order.order_no,
    articleTitle: TITLE,
    mediaName: 'c',
    oldStatus: 'processing',
    newStatus: 'failed',
    failureMessage: '内容不符',
    publishUrl: null,
  })
  expect(items).toMatchObject([
    { status: 'published', content_channel_name: 'News.localhost', reference_count: 1 },
    { status: 'failed', failure_message: '内容不符', publish_url: null },
    { status: 'published', content_channel_name: 'Home.localhost', item_no: order.items[1].item_no },
  ])
  expect(await fetchPageTitle({ url: items[0].publish_url! })).toContain(TITLE)
})

test.each([
  ['「台灯」评测：Pro、Max', '"台灯"评测:PRO,MAX - 知乎', true],
  ['登录方式全解析与常见问题', '登录', false],
  ['登录方式全解析与常见问题', '登录方式全', true],
  ['一二三四五六七八九十'.repeat(3), `${'一二三四五六七八九十'.repeat(2)}…`, true],
  ['一二三四五六七八九十', '一二三四五六七八九零', false],
  ['台灯', ' ', false],
])('"%s" is shown by the page "%s": %s', (stored, page, isMatch) => {
  expect(isTitleMatch(stored, page)).toBe(isMatch)
})

test('the review check publishes what is online, pauses after every tenth check and gives up at the limit', async () => {
  const { repo, checker, addRecord } = openTestRecords()
  const site = await startSite(titleFromPath)
  const online = { status: 'pending_review', title: TITLE, publish_url: `${site}/${TITLE}` } as const
  const cases = [
    [{}, 'published 1'],
    [{ publish_url: `${site}/登录` }, 'pending_review 1'],
    [{ publish_url: 'http://127.0.0.1:1/' }, 'pending_review 1'],
    [{ publish_url: null }, 'pending_review 1'],
    [{ check_count: 10, last_checked_at: daysAgo(0.5 / 24) }, 'pending_review 10'],
    [{ check_count: 10, last_checked_at: daysAgo(1.1 / 24) }, 'published 11'],
    [{ check_count: 10, last_checked_at: daysAgo(-365) }, 'published 11'],
    [{ check_count: 576 }, 'pending_review 576'],
    [{ type: 'draft' }, 'pending_review 0'],
  ] as const
  const ids = cases.map(([fields]) => addRecord({ ...online, ...fields }).id)
  expect(await checker.checkPendingReviewRecords()).toEqual({ checked: 7, updated: 3, errors: 1, skipped: 1 })
  expect(ids.map(id => `${repo.get(id).status} ${repo.get(id).check_count}`)).toEqual(
    cases.map(([, outcome]) => outcome),
  )
})

test('pages load one at a time, and what the user does meanwhile wins', async () => {
  const { repo, service, checker, addRecord } = openTestRecords()
  const waiting: ServerResponse[] = []
  const publish_url = await startSite((_, response) => void waiting.push(response))
  const [deleted, rejected] = [1, 2].map(() =>
    addRecord({ status: 'pending_review', title: TITLE, publish_url }),
  )
  const check = checker.checkPendingReviewRecords(brandId)
  for (const change of [
    () => service.delete(deleted.id),
    () => service.update(rejected.id, { status: 'rejected' }),
  ]) {
    await expect.poll(() => waiting.length).toBe(1)
    expect(await checker.checkPendingReviewRecords()).toMatchObject({ checked: 0 })
    await change()
    waiting.pop()!.end(`<title>${TITLE}</title>`)
  }
  expect(await check).toMatchObject({ checked: 2, updated: 0 })
  expect(repo.list()).toMatchObject([{ status: 'rejected' }])
})
