// @vitest-environment jsdom
import { fireEvent, screen } from '@testing-library/react'
import { useState } from 'react'
import { toast } from 'sonner'
import { beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../../common/app-error'
import type { MediaPlatformQuery } from '../../../../common/media-delivery'
import {
  after,
  brandId,
  closeDialog,
  elapse,
  eventsNamed,
  fakeMain,
  show,
  shownErrors,
} from '../../../insights/testing'
import { useMediaDeliverySettingsStore } from '../../../settings/media-delivery-settings'
import type { CheckoutPayload } from '../checkout-payload'

const { MediaSelectionWorkbenchModal } = await import('./workbench')

const PLATFORMS = 'media-delivery:get-platforms'
const COUNTS = 'article-publishes:batchGetMediaCounts'

/** Eleven media at 0.10, 0.20 and so on, whose names tell which query they belong to. */
const pageFor = ({ resource_kind, keyword = '', page_num = 1 }: MediaPlatformQuery) => ({
  items: Array.from({ length: 11 }, (_, i) => {
    const code = `${resource_kind}${keyword}-${page_num}-${i}`
    return { code, name: code, resource_kind, price: ((i + 1) / 10).toFixed(2) }
  }),
  total: 60,
  page_num,
  page_size: 20,
})
const recommended = (name: string) => ({
  primaryIndustry: name,
  candidateIndustries: [name],
  allIndustries: [name, '公益'],
})

const onProceed = vi.fn<(payload: CheckoutPayload) => void>()

beforeEach(() => {
  onProceed.mockClear()
  useMediaDeliverySettingsStore.setState({ autoSelectBrandIndustry: false })
  fakeMain.handle({
    'media-delivery:get-recommended-industries': () => ({
      news: recommended('IT科技'),
      self_media: recommended('科技'),
    }),
    'media-delivery:get-recommended-source-platforms': () => ['知乎'],
    'media-delivery:get-pinned-platforms': () => [],
    'article-publishes:checkMediaDuplicate': () => [],
    [PLATFORMS]: pageFor,
    [COUNTS]: () => ({}),
  })
})

/** Stands in for the flow with a checkout that returns at once with `newPrices`. */
function Flow({ newPrices }: { newPrices?: Record<string, string> }) {
  const [priceUpdates, setPriceUpdates] = useState<Record<string, string>>()
  return (
    <MediaSelectionWorkbenchModal
      open
      brandId={brandId}
      docId="doc"
      filePath="a.md"
      articleTitle="台灯"
      articleContent="正文"
      priceUpdates={priceUpdates}
      onClose={() => {}}
      onProceedToCheckout={payload => {
        onProceed(payload)
        setPriceUpdates(newPrices)
      }}
    />
  )
}

async function click(element: Element) {
  fireEvent.click(element)
  await elapse()
}
const clickText = (text: string) => click(screen.getByText(text))
const selectNext = () => click(screen.getAllByText('选择')[0])
const firstCard = () => screen.getByLabelText('媒体列表').firstElementChild!
const cart = () => screen.getByLabelText('已选媒体').textContent
const type = (value: string) =>
  fireEvent.change(screen.getByPlaceholderText(/^搜索(新闻|自)媒体/), { target: { value } })

test('quick typing sends one request for the page and one for the counts, and an older reply changes nothing', async () => {
  await show(<Flow />)
  fakeMain.handle({ [PLATFORMS]: query => after(query.keyword === 'abc' ? 5000 : 0, pageFor(query)) })
  for (const text of ['a', 'ab', 'abc']) {
    type(text)
    await elapse(200)
  }
  await elapse(200)
  type('new ')
  await elapse(300)
  await elapse(5000)
  expect(fakeMain.calls(PLATFORMS).map(query => query.keyword)).toEqual([undefined, 'abc', 'new'])
  expect([firstCard().ariaLabel, fakeMain.calls(COUNTS).length]).toEqual(['newsnew-1-0', 2])
  expect(eventsNamed('media_publish_dialog_open')).toMatchObject([{ media_count: 60 }])
})

test('each tab starts with the industry of the brand and keeps its filters and page, and the choice stays', async () => {
  useMediaDeliverySettingsStore.setState({ autoSelectBrandIndustry: true })
  await show(<Flow />)
  await selectNext()
  await clickText('3')
  await clickText('优质自媒体')
  await clickText('AI 平台')
  await clickText('豆包')
  await selectNext()
  await clickText('新闻媒体')
  expect(
    fakeMain
      .calls(PLATFORMS)
      .map(query => [query.industry, query.page_num, query.ai_platforms, query.source_platforms].join()),
  ).toEqual(['IT科技,1,,知乎', 'IT科技,3,,知乎', '科技,1,,知乎', '科技,1,b,知乎', 'IT科技,3,,知乎'])
  expect(cart()).toMatch(/news-1-0.*self_media-1-0/)
})

test('prices add up exactly, an eleventh medium is refused, and leaving asks first', async () => {
  const warn = vi.spyOn(toast, 'warning')
  await show(<Flow />)
  await selectNext()
  await selectNext()
  expect(cart()).toContain('合计金额¥0.30')
  for (let i = 0; i < 9; i++) await selectNext()
  expect(warn.mock.calls).toEqual([['单次最多支持选择 10 家媒体，如需投放更多请分批发布', expect.anything()]])
  await closeDialog()
  screen.getByText(/当前已选择 10 家媒体（合计 ¥5.50）/)
})

test.each([
  ['network_error', '获取媒体列表失败'],
  ['rate_limit_exceeded', '请求过于频繁'],
])('a catalogue that fails with %s says %s and can be reloaded', async (code, title) => {
  fakeMain.handle({ [PLATFORMS]: () => Promise.reject(new AppError(code, '')) })
  await show(<Flow />)
  screen.getByText(title)
  expect(screen.queryByText('选择')).toBeNull()
  fakeMain.handle({ [PLATFORMS]: pageFor })
  await clickText('重新加载')
  expect(firstCard().ariaLabel).toBe('news-1-0')
})

test('a search without results can be cleared', async () => {
  fakeMain.handle({
    [PLATFORMS]: query => (query.keyword ? { ...pageFor(query), items: [], total: 0 } : pageFor(query)),
  })
  await show(<Flow />)
  type('没有')
  await elapse(300)
  await clickText('清空筛选条件')
  expect(firstCard().ariaLabel).toBe('news-1-0')
})

test('the checkout opens although earlier publications cannot be looked up', async () => {
  fakeMain.handle({
    'article-publishes:checkMediaDuplicate': () => Promise.reject(new AppError('internal', '')),
  })
  await show(<Flow />)
  await selectNext()
  await clickText('确认发布')
  expect(onProceed).toHaveBeenCalledOnce()
})

test('a pin that cannot be stored is reported as failed', async () => {
  fakeMain.handle({
    'media-delivery:toggle-pinned-platform': () => Promise.reject(new AppError('internal', '')),
  })
  await show(<Flow />)
  await click(screen.getAllByLabelText('置顶该媒体')[0])
  expect(shownErrors()).toContain('置顶操作失败')
  expect(screen.queryByLabelText('取消置顶')).toBeNull()
})

test('earlier publications are named before the checkout, whose new prices then show', async () => {
  const lastPublishedAt = new Date(2025, 2, 4, 9, 5).toISOString()
  fakeMain.handle({
    'article-publishes:checkMediaDuplicate': ({ mediaItems }) =>
      mediaItems
        .slice(1)
        .map(({ code, name }) => ({ mediaCode: code, mediaName: name, publishCount: 2, lastPublishedAt })),
  })
  await show(<Flow newPrices={{ 'news-1-0': '9.00' }} />)
  for (let i = 0; i < 3; i++) await selectNext()
  await clickText('确认发布')
  expect(screen.getAllByText('上次: 2025/03/04 09:05（共 2 次）')).toHaveLength(2)
  await clickText('返回调整已选')
  expect(onProceed).not.toHaveBeenCalled()

  await clickText('确认发布')
  await clickText('确认继续发布')
  expect(onProceed.mock.calls).toMatchObject([[{ summary: { total_count: 3, total_amount: '0.60' } }]])
  expect(eventsNamed('media_publish_submit')).toHaveLength(1)
  expect(firstCard().textContent).toContain('¥9.00')
  expect(cart()).toContain('合计金额¥9.50')
})
