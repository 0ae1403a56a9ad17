import { describe, expect, test } from 'vitest'
import type { BrandListQuery } from '../../db/publish-record-lists'
import { placementOutcome } from './placement-outcome'
import {
  brandId,
  daysAgo,
  openTestRecords,
  paidOrder,
  startSite,
  storeAnswer,
  storedMatches,
  TITLE,
  titleFromPath,
} from './testing'

describe('own articles', () => {
  test('a link added by hand takes its title and finds earlier citations; a posted article does not look back', async () => {
    const { db, service } = openTestRecords()
    const site = await startSite(titleFromPath)
    storeAnswer(db, [[`${site}/copy`, TITLE]], { created_at: daysAgo(20) })
    await service.create({ brandId, publishUrl: `${site}/${TITLE}` })
    const posted = { docId: 'doc', docPath: 'a.md', publisher: 'zhihu', platformArticleId: '7' } as const
    const review = { previewUrl: 'https://a.cn/preview', status: 'pending_review' } as const
    await service.create({ brandId, publishUrl: `${site}/copy`, title: '', ...posted, ...review })
    expect(service.listByBrand({ brandId, page: 1, pageSize: 10 }).items).toMatchObject([
      {
        source: 'manual',
        status: 'published',
        title: TITLE,
        content_channel_name: '127.0.0.1',
        reference_count: 1,
      },
      {
        source: 'direct',
        status: 'pending_review',
        type: 'published',
        title: '',
        doc_id: 'doc',
        doc_path: 'a.md',
        publisher: 'zhihu',
        platform_article_id: '7',
        publish_url: `${site}/copy`,
        preview_url: 'https://a.cn/preview',
        reference_count: 0,
      },
    ])
  })

  test('nothing is stored for an unknown brand, an invalid address or an unreachable page', async () => {
    const { repo, service } = openTestRecords()
    for (const [article, code] of [
      [{ brandId: 'gone', publishUrl: 'https://a.cn' }, 'not_found'],
      [{ brandId, publishUrl: 'javascript:alert(1)', title: TITLE }, 'validation'],
      [{ brandId, publishUrl: 'http://127.0.0.1:1/' }, 'network_error'],
    ] as const)
      await expect(service.create(article)).rejects.toMatchObject({ code })
    expect(repo.list()).toEqual([])
  })

  test('a new address replaces title and citations, and keeps the title if its page has none', async () => {
    const { db, service } = openTestRecords()
    const site = await startSite(titleFromPath)
    storeAnswer(db, [['https://a.cn/old'], [`${site}/copy`, TITLE]])
    const record = await service.create({ brandId, publishUrl: 'a.cn/old', title: TITLE })
    expect(await service.update(record.id, { publishUrl: ' https://a.cn/old ' })).toEqual(record)

    const changes = {
      status: 'rejected',
      previewUrl: 'https://a.cn/preview',
      platformArticleId: '7',
    } as const
    expect(await service.update(record.id, changes)).toEqual({
      ...record,
      status: 'rejected',
      preview_url: changes.previewUrl,
      platform_article_id: '7',
      updated_at: expect.any(String),
    })

    expect(await service.update(record.id, { publishUrl: `${site}/` })).toMatchObject({ title: TITLE })
    expect(storedMatches(db)).toEqual([`${site}/ ← ${site}/copy`])
    expect(await service.update(record.id, { publishUrl: `${site}/新标题` })).toMatchObject({
      title: '新标题',
    })
    expect(storedMatches(db)).toEqual([])
  })
})

describe('paid placements', () => {
  test('a repeated fulfilment call returns the stored records and adds only the missing ones', () => {
    const { repo, service, changed } = openTestRecords()
    const order = paidOrder('order', 'a', 'b')
    Object.assign(order.platforms[0], { avg_publish_time_seconds: 0, estimated_publish_time_seconds: 60 })
    Object.assign(order.platforms[1], { estimated_publish_time_seconds: 3600, raw_detail: { fans: 7 } })
    const [b] = service.initToumeiFulfillment({ ...order, platforms: order.platforms.slice(1) })
    const records = service.initToumeiFulfillment(order)

    expect(records).toMatchObject([{ publisher: 'a', status: 'pending', expected_publish_at: null }, b])
    expect(b).toMatchObject({
      source: 'toumei',
      publisher: 'b',
      media_name: '媒体b',
      resource_kind: 'news',
      order_id: 'order',
      order_no: 'N-1',
      doc_id: 'doc',
      title: TITLE,
      publish_url: null,
    })
    expect((Date.parse(b.expected_publish_at!) - Date.parse(b.created_at)) / 3_600_000).toBeCloseTo(1)
    expect(service.initToumeiFulfillment(order)).toEqual(records)
    // Once for each call that added records.
    expect(changed).toEqual([{ brandId }, { brandId }])
    expect(repo.list()).toHaveLength(2)
    expect(
      service.listByBrand({ brandId, page: 1, pageSize: 10, searchKeyword: '媒体b' }).items,
    ).toMatchObject([{ media_raw_detail: { fans: 7 } }])
    expect(() => service.delete(b.id)).toThrow(expect.objectContaining({ code: 'forbidden' }))
  })

  test('a medium that gives no valid address spoils neither its own placement nor the next', () => {
    const { service, changed } = openTestRecords()
    const order = paidOrder('order', 'a', 'b', 'c')
    service.initToumeiFulfillment(order)
    const published = (platform_code: string, publish_url: string) => ({
      platform_code,
      delivery_result: 'success',
      publish_url,
    })
    const items = [published('a', '见附件'), published('b', 'https://b.cn/1'), published('c', 'www.c.cn/1 ')]
    const { statusChanges } = service.syncToumeiOrderFulfillment({
      order_id: 'order',
      order_no: 'N-1',
      progress: 'completed',
      items,
    })
    expect(statusChanges.map(change => change.newStatus)).toEqual(['published', 'published', 'published'])
    expect(service.initToumeiFulfillment(order)).toMatchObject([
      { publish_url: '见附件', url_hash: null, content_channel_id: null },
      { publish_url: 'https://b.cn/1', content_channel_id: expect.any(String) },
      { publish_url: 'https://www.c.cn/1', content_channel_id: expect.any(String) },
    ])
    expect(changed).toHaveLength(1)
  })

  test('a placement whose codes the service writes as numbers is followed', () => {
    const { service } = openTestRecords()
    const order = paidOrder('order', '7')
    service.initToumeiFulfillment(order)
    const items = [{ platform_code: 7, delivery_result: 'processing', item_no: 71 }]
    const sync = () =>
      service.syncToumeiOrderFulfillment({ order_id: 'order', order_no: 'N-1', progress: '', items })
    expect([sync().itemsUpdated, sync().itemsUpdated]).toEqual([1, 0])
    expect(service.initToumeiFulfillment(order)).toMatchObject([{ status: 'processing', item_no: '71' }])
  })

  test('a placement that its order does not list ends with the order', () => {
    const { service } = openTestRecords()
    const [record] = service.initToumeiFulfillment(paidOrder('order', 'a'))
    const sync = (progress: string, items?: []) =>
      service.syncToumeiOrderFulfillment({ order_id: 'order', order_no: 'N-1', progress, items })
    expect(sync('delivering', []).statusChanges).toEqual([])
    expect(sync('refunded').statusChanges).toEqual([])
    expect(sync('refunded', []).statusChanges).toMatchObject([
      { mediaName: '媒体a', newStatus: 'failed', failureMessage: '订单已退款关闭' },
    ])
    service.delete(record.id)
  })

  test('a placement whose order the service has lost can be deleted after a month', () => {
    const { service, repo, addRecord } = openTestRecords()
    const [fresh, old] = [29, 31].map(days =>
      addRecord({ source: 'toumei', status: 'pending', created_at: daysAgo(days) }),
    )
    expect(() => service.delete(fresh.id)).toThrow(expect.objectContaining({ code: 'forbidden' }))
    service.delete(old.id)
    expect(repo.list()).toMatchObject([{ id: fresh.id }])
  })

  test('an address that follows the publication is announced to the lists', () => {
    const { service, changed } = openTestRecords()
    service.initToumeiFulfillment(paidOrder('order', 'a'))
    const sync = (publish_url?: string) =>
      service.syncToumeiOrderFulfillment({
        order_id: 'order',
        order_no: 'N-1',
        progress: 'delivering',
        items: [{ platform_code: 'a', delivery_result: 'success', publish_url }],
      }).statusChanges.length
    changed.length = 0
    expect([sync(), changed.length]).toEqual([1, 0])
    expect([sync('https://a.cn'), changed]).toEqual([0, [{ brandId }]])
  })

  test.each([
    ['pending', 'delivering', 'processing', 'processing', null],
    ['processing', 'delivering', 'unheard-of', 'processing', null],
    ['processing', 'closed', 'success', 'published', null],
    ['processing', 'refunded', 'processing', 'failed', '订单已退款关闭'],
    ['pending', 'completed', 'pending', 'failed', '订单已完结，该媒体未出稿'],
    ['published', 'refunded', 'failed', 'published', null],
    ['failed', 'delivering', 'success', 'failed', null],
  ] as const)(
    '%s in an order that is %s with the result %s',
    (before, progress, delivery_result, status, failureMessage) => {
      const item = { platform_code: 'a', delivery_result }
      expect(placementOutcome({ status: before, failure_message: null }, item, progress)).toEqual({
        status,
        failureMessage,
      })
    },
  )

  test('the duplicate check ignores failed placements, while the counts include them', () => {
    const { service, repo } = openTestRecords()
    const [, failed] = service.initToumeiFulfillment(paidOrder('first', 'a', 'b'))
    service.initToumeiFulfillment(paidOrder('second', 'a'))
    repo.update(failed.id, { status: 'failed' })
    const media = ['a', 'b', 'c'].map(code => ({ code, name: `名称${code}` }))
    expect(service.checkMediaDuplicate(brandId, 'doc', media)).toMatchObject([
      { mediaName: '名称a', publishCount: 2 },
    ])
    expect(service.batchGetMediaCounts(brandId, 'doc', ['a', 'b', 'c'])).toEqual({ a: 2, b: 1 })
    expect(service.batchGetMediaCounts(brandId, 'other', ['a'])).toEqual({})
    const document = { brandId, publisher: 'a', docId: 'doc' }
    expect(service.countByPublisherAndDoc(document)).toBe(2)
    expect(service.listByPublisherAndDoc({ ...document, page: 2, pageSize: 1 })).toMatchObject({
      total: 2,
      items: [{ order_id: 'first' }],
    })
  })

  test.each([
    [{ created_at: daysAgo(8), last_checked_at: daysAgo(6) }, true],
    [{ created_at: daysAgo(8), last_checked_at: daysAgo(0) }, false],
    [{ expected_publish_at: daysAgo(5) }, true],
    [{ expected_publish_at: daysAgo(5), last_checked_at: daysAgo(1) }, false],
    [{ expected_publish_at: daysAgo(2), last_checked_at: daysAgo(0) }, true],
    [{ status: 'failed' as const }, false],
    [{ status: 'published' as const }, true],
    [{ status: 'published' as const, publish_url: 'https://a.cn' }, false],
  ])('an order is followed until one check after its deadline (case %#)', (fields, isFollowed) => {
    const { repo, addRecord } = openTestRecords()
    addRecord({ source: 'toumei', status: 'pending', order_id: 'order', ...fields })
    expect(repo.listPendingToumeiOrderIds(brandId)).toEqual(isFollowed ? ['order'] : [])
  })
})

const noonOf = (day: number) => Date.parse(`2025-06-0${day}T12:00:00+08:00`) / 1000

test.each<[Partial<BrandListQuery>, string]>([
  [{}, 'A3 B1 C0'],
  [{ questionType: -1, platformCode: 'all', startTime: noonOf(9) }, 'A3 B1 C0'],
  [{ platformCode: 'kimi' }, 'B1 C0 A0'],
  [{ questionType: 0 }, 'A1 C0 B0'],
  [{ startTime: noonOf(2), endTime: noonOf(3) }, 'A2 C0 B0'],
  [{ sortBy: 'last_referenced_at' }, 'B1 A3 C0'],
  [{ sortBy: 'created_at' }, 'C0 B1 A3'],
  [{ source: 'direct' }, 'A3 B1'],
  [{ source: 'toumei' }, 'C0'],
  [{ searchKeyword: ' b ' }, 'B1'],
  [{ searchKeyword: '2025' }, 'C0'],
  [{ searchKeyword: 'm-7' }, 'C0'],
  [{ searchKeyword: '晚报' }, 'C0'],
])('the list for %j', (query, expected) => {
  const { db, service, matcher, addRecord } = openTestRecords()
  const created_at = '2025-01-01T00:00:00.000Z'
  addRecord({ title: 'A', publish_url: 'https://a.cn', created_at })
  addRecord({ title: 'B', publish_url: 'https://b.cn', created_at, doc_id: 'doc' })
  addRecord({
    title: 'C',
    source: 'toumei',
    order_no: 'N20250101',
    item_no: 'ITEM-7',
    media_name: '家居晚报',
  })
  for (const [url, beijingTime, platform_code, question_type] of [
    ['https://a.cn', '01T23:59', 'qwen', 0],
    ['https://a.cn', '02T00:00', 'qwen', 1],
    ['https://a.cn', '03T23:59', 'qwen', 2],
    ['https://b.cn', '04T00:00', 'kimi', 2],
  ] as const) {
    const time = new Date(`2025-06-${beijingTime}+08:00`).toISOString()
    matcher.linkNewSearchResultRefs(
      storeAnswer(db, [[url]], { platform_code, question_type, completed_at: time, created_at: time }),
    )
  }
  const { items, total } = service.listByBrand({ brandId, page: 1, pageSize: 10, ...query })
  expect(items.map(item => `${item.title}${item.reference_count}`).join(' ')).toBe(expected)
  expect(total).toBe(items.length)
})
