// @vitest-environment jsdom

import { fireEvent, screen } from '@testing-library/react'
import { toast } from 'sonner'
import { beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../../common/app-error'
import { ORDER_UNCONFIRMED, type PaymentTransaction, PRICE_CHANGED } from '../../../../common/media-delivery'
import {
  after,
  brandId,
  closeDialog,
  dialog,
  elapse,
  fakeMain,
  press,
  show,
  shownErrors,
} from '../../../insights/testing'
import { readScreen } from '../../../testing-screen'
import type { CheckoutPayload } from '../checkout-payload'

const { PublishCheckoutDialog } = await import('./checkout-dialog')

const CREATE = 'media-delivery:create-payment-transaction'
const STATUS = 'media-delivery:get-payment-transaction'
const CLOSE = 'media-delivery:close-payment-transaction'
const FULFIL = 'media-delivery:init-fulfillment'

const checkoutPayload = {
  article: { brand_id: brandId, doc_id: 'doc', file_path: 'a.md', title: '台灯', content: '正文' },
  items: ['甲', '乙', '丙'].map(name => ({
    code: name,
    name,
    resource_kind: 'news',
    industry: '家居',
    price: '1.00',
    avg_publish_time_seconds: 7200,
  })),
  summary: { total_amount: '3.00', estimated_duration_text: '约2小时' },
} as CheckoutPayload

const paid_at = '2026-01-02T03:04:05Z'

/** The computer's clock is 20 minutes ahead of the service's. */
const transaction = (id: string, status = 'pending') =>
  ({
    status,
    payment_id: id,
    payment_no: `number-${id}`,
    amount: '3.00',
    paid_at: status === 'success' ? paid_at : null,
    order_id: `order-${id}`,
    order_no: id,
    expires_in_seconds: 60,
    expires_at: new Date(Date.now() - 19 * 60_000).toISOString(),
    iframe_payment_html: '<form action="https://a.pay.example"></form>',
  }) as PaymentTransaction

const reply =
  (status: string, delayMs = 0) =>
  ({ paymentId }: { paymentId: string }) =>
    after(delayMs, transaction(paymentId, status))
const offline = () => {
  throw new AppError('network_error', 'offline')
}

beforeEach(() => {
  vi.spyOn(HTMLFormElement.prototype, 'submit').mockImplementation(() => {})
  fakeMain.handle({
    'media-delivery:create-preview': () => ({ preview_url: 'https://service.example/p' }),
    'media-delivery:sync-orders': () => ({ ordersChecked: 1, itemsUpdated: 0, statusChanges: [] }),
    [CREATE]: () => transaction(String(fakeMain.calls(CREATE).length)),
    [STATUS]: reply('pending'),
    [CLOSE]: reply('closed'),
    [FULFIL]: () => [],
  })
})

async function open() {
  const props = { onClose: vi.fn(), onBackToSelection: vi.fn(), onPaymentSuccess: vi.fn() }
  const { unmount } = await show(<PublishCheckoutDialog open checkoutPayload={checkoutPayload} {...props} />)
  return { ...props, unmount }
}
const agree = () => press('button', '同意协议')
const toggleAgreement = () => press('checkbox', /我已阅读/)
async function leave() {
  await press('button', '返回修改媒体')
  await press('button', '确认离开')
}
const closed = () => fakeMain.calls(CLOSE).map(({ paymentId }) => paymentId)
const fulfilled = () => fakeMain.calls(FULFIL).map(order => order.order_id)

test('nothing can be paid without a preview, and the reason is shown', async () => {
  fakeMain.handle({ 'media-delivery:create-preview': offline })
  await open()
  await agree()
  await toggleAgreement()
  screen.getByText('文章预览生成失败，请在左侧重试')
  expect(fakeMain.calls(CREATE)).toEqual([])

  fakeMain.handle({ 'media-delivery:create-preview': () => ({ preview_url: 'https://service.example/q' }) })
  await press('button', /重试/)
  await agree()
  expect(fakeMain.calls(CREATE)).toMatchObject([{ article_content: 'https://service.example/q' }])
})

test('a code keeps its full time while the clock is corrected, is closed when it ends, and is polled no longer', async () => {
  await open()
  await agree()
  expect(screen.getByRole('timer').textContent).toBe('01:00')
  vi.setSystemTime(Date.now() + 3_600_000)
  await elapse(59_000)
  expect([screen.getByRole('timer').textContent, closed()]).toEqual(['00:01', []])
  await elapse(1000)
  const polls = fakeMain.calls(STATUS).length
  await elapse(10_000)
  expect([closed(), fakeMain.calls(STATUS).length]).toEqual([['1'], polls])
  await press('button', '重新生成二维码')
  expect(screen.getByRole('timer').textContent).toBe('01:00')
})

test('a provider page that has not loaded after ten seconds can be loaded again', async () => {
  await open()
  await agree()
  await elapse(10_000)
  await press('button', '重新加载')
  const frame = screen.getByTitle('alipay-qrcode')
  for (const _ of ['form', 'provider page']) fireEvent.load(frame)
  await elapse(10_000)
  expect([screen.queryByText('重新加载'), fakeMain.calls(CREATE).length]).toEqual([null, 1])
})

test('a price change asks for consent again, and the new prices are sent and handed back', async () => {
  const changed_platforms = [
    { platform_code: '甲', current_price: '1.00' },
    { platform_code: '乙', current_price: '2.50' },
  ]
  fakeMain.handle({
    [CREATE]: ({ expected_total_amount }) => {
      if (expected_total_amount === '4.50') return transaction('1')
      throw new AppError(PRICE_CHANGED, '', { changed_platforms, current_total_amount: '4.50' })
    },
  })
  const { onBackToSelection } = await open()
  await agree()
  expect(screen.getByRole('checkbox').ariaChecked).toBe('false')
  expect(
    [...dialog().querySelectorAll('span.text-warning:not(:empty)')].map(span => span.textContent),
  ).toEqual(['¥2.50', '¥4.50'])
  await agree()
  await closeDialog()
  screen.getByRole('timer')
  await leave()
  expect(closed()).toEqual(['1'])
  expect(onBackToSelection.mock.calls).toMatchObject([[{ items: [{}, { price: '2.50' }, {}] }]])
  expect(shownErrors()).toEqual([])
})

test.each([
  { when: 'polling', handlers: { [STATUS]: reply('success') }, act: () => elapse(2000) },
  { when: 'leaving', handlers: { [CLOSE]: reply('success') }, act: leave },
  { when: 'withdrawing', handlers: { [CLOSE]: reply('success') }, act: toggleAgreement },
  { when: 'the time runs out', handlers: { [CLOSE]: reply('success') }, act: () => elapse(60_000) },
])('a payment found while $when is submitted once', async ({ handlers, act }) => {
  const { onPaymentSuccess, onBackToSelection } = await open()
  await agree()
  await elapse(10_000)
  fakeMain.handle(handlers)
  await act()
  await elapse()
  screen.getByText('发布提交成功')
  const polls = fakeMain.calls(STATUS).length
  await elapse(10_000)
  expect(fulfilled()).toEqual(['order-1'])
  expect([fakeMain.calls(CREATE).length, fakeMain.calls(STATUS).length]).toEqual([1, polls])
  expect([onPaymentSuccess.mock.calls.length, onBackToSelection.mock.calls.length]).toEqual([1, 0])
})

test.each([
  { status: 'closed', closes: ['1'], orders: [] },
  { status: 'success', closes: ['1', '2'], orders: ['order-1'] },
])('a late "$status" belongs to the older code', async ({ status, closes, orders }) => {
  await open()
  fakeMain.handle({ [STATUS]: reply(status, 4000) })
  await agree()
  await elapse(2000)
  fakeMain.handle({ [STATUS]: reply('pending') })
  await toggleAgreement()
  await agree()
  await elapse(3000)
  expect(fakeMain.calls(STATUS)).toHaveLength(1)
  await elapse(2000)
  expect([closed(), fulfilled(), !!screen.queryByRole('timer')]).toEqual([closes, orders, !orders.length])
})

test('an order that could not be made can be tried again at once', async () => {
  fakeMain.handle({ [CREATE]: offline })
  await open()
  await agree()
  screen.getByRole('alert')
  fakeMain.handle({ [CREATE]: () => transaction('1') })
  await agree()
  expect([!!screen.getByRole('timer'), screen.queryByRole('alert')]).toEqual([true, null])
})

test('leaving without a connection warns against paying again', async () => {
  const warning = vi.spyOn(toast, 'warning')
  await open()
  await agree()
  fakeMain.handle({ [CLOSE]: offline, [STATUS]: offline })
  await leave()
  expect(warning).toHaveBeenCalledExactlyOnceWith('暂时无法确认支付结果', expect.anything())
})

test('a code that runs out without a connection may have been paid', async () => {
  await open()
  await agree()
  fakeMain.handle({ [CLOSE]: offline, [STATUS]: offline })
  await elapse(60_000)
  expect(dialog().textContent).not.toContain('交易已失效')
  expect(screen.getByRole('alert').textContent).toContain('请不要再次支付')
})

test('an earlier order that proves to be paid is submitted in place of a new one', async () => {
  const article = { brand_id: brandId, app_article_id: 'doc', title: '台灯' }
  const platforms = [{ code: '丁', name: '丁', resource_kind: 'news' as const }]
  const earlier_order = { order_id: 'order-0', order_no: '0', article, platforms }
  fakeMain.handle({ [CREATE]: () => ({ ...transaction('0', 'success'), earlier_order }) })
  await open()
  await agree()
  expect(dialog().textContent).toMatch(/之前.*已经支付.*丁/)
  const payment = { payment_id: '0', payment_no: 'number-0', paid_amount: '3.00', paid_at }
  expect(fakeMain.calls(FULFIL)).toEqual([{ ...earlier_order, ...payment, isEarlierOrder: true }])
})

test('an order whose reply was lost is repeated only after the user has read about it', async () => {
  fakeMain.handle({
    [CREATE]: () => {
      throw new AppError(ORDER_UNCONFIRMED, '')
    },
  })
  await open()
  await agree()
  expect(screen.getByRole('alert').textContent).toContain('订单可能已经生成')
  screen.getByRole('button', { name: '我的订单' })
  await agree()
  expect(fakeMain.calls(CREATE).map(order => order.may_repeat_order)).toEqual([undefined, true])
})

test.each([0, 500])(
  'a code whose creation takes %i ms is closed when the checkout is gone',
  async delayMs => {
    fakeMain.handle({ [CREATE]: () => after(delayMs, transaction('1')) })
    const { unmount } = await open()
    await agree()
    unmount()
    await elapse(10_000)
    expect([closed(), fakeMain.calls(STATUS)]).toEqual([['1'], []])
  },
)

test('records that cannot be made are reported once, and the order still counts as submitted', async () => {
  const fail = () => after(1000, null).then(offline)
  fakeMain.handle({ [CREATE]: () => transaction('1', 'success'), [FULFIL]: fail })
  await open()
  await agree()
  // The place of the code and the footer say so until the records are made.
  expect(screen.getAllByText('支付成功！')).toHaveLength(2)
  await elapse(1000)
  await elapse(1000)
  screen.getByText('发布提交成功')
  expect([fulfilled().length, shownErrors()]).toEqual([2, [expect.stringContaining('但支付已成功')]])
})

test('each step tells what it waits for and what can be done, from the preview to the submitted order', async () => {
  fakeMain.handle({
    'media-delivery:create-preview': () => after(1000, { preview_url: 'https://service.example/p' }),
    [CREATE]: ({ platform_codes }) => after(1000, transaction(String(platform_codes.length))),
    [CLOSE]: ({ paymentId }) => after(1000, transaction(paymentId, 'closed')),
  })
  await open()
  expect(readScreen()).toEqual([
    '确认发布与支付',
    '[关闭]',
    '投放文章',
    '台灯',
    '正在生成预览链接...',
    '媒体数量 3 家',
    '甲 ¥1.00',
    '乙 ¥1.00',
    '丙 ¥1.00',
    '预计出稿周期 约2小时',
    '应付总金额 ¥3.00',
    '如媒体明确拒稿或发布失败，系统将自动退还该媒体对应费用。',
    '支付宝扫码支付',
    '同意协议后扫码支付 [同意协议 disabled] 正在准备文章预览... [disabled] 我已阅读并同意 [《Sorvent媒体投放服务协议》 http://service.example/media-delivery-terms]',
    '[返回修改媒体]',
  ])
  const card = () => {
    const lines = readScreen()
    return lines.slice(lines.indexOf('支付宝扫码支付') + 1).map(line => line.replace(/ 我已阅读.*/, ''))
  }
  await elapse(1000)
  expect(card()).toEqual(['同意协议后扫码支付 [同意协议] []', '[返回修改媒体]'])
  await agree()
  expect(card()).toEqual(['二维码生成中... [checked disabled]', '[返回修改媒体]', '正在生成支付订单...'])
  await elapse(1000)
  expect(card()).toEqual(['二维码生成中... 01:00 [刷新二维码] [checked]', '[返回修改媒体]'])
  await press('button', '返回修改媒体')
  expect(readScreen()).toEqual([
    '确定要离开支付吗？',
    '离开后当前待支付订单将被终止。若您已在手机端完成扣款，请稍候片刻等待状态同步。',
    '[继续支付] [确认离开]',
  ])
  await press('button', '继续支付')
  await elapse(60_000)
  expect(card()).toEqual([
    '支付已超时，交易已失效 [重新生成二维码] [checked]',
    '[返回修改媒体]',
    '支付超时，交易已失效',
  ])

  fakeMain.handle({ [CREATE]: () => transaction('1', 'success') })
  await press('button', '重新生成二维码')
  expect(readScreen()).toEqual([
    '发布提交成功',
    '出稿时间因媒体而异，预计 1 小时至 2 天不等，请耐心等待。',
    '[关闭]',
    '甲 新闻媒体 · 家居',
    '乙 新闻媒体 · 家居',
    '丙 新闻媒体 · 家居',
    '您可在“信源 → 发布内容追踪”中随时查看出稿进度',
    '[查看订单] [关闭] [前往信源查看]',
  ])
  const order = {
    article: { brand_id: brandId, app_article_id: 'doc', title: '台灯' },
    platforms: checkoutPayload.items.map(item => ({ ...item, estimated_publish_time_seconds: 7200 })),
  }
  expect(fakeMain.calls(CREATE).at(-1)).toEqual({
    brand_id: brandId,
    app_article_id: 'doc',
    article_title: '台灯',
    article_content: 'https://service.example/p',
    platform_codes: ['甲', '乙', '丙'],
    expected_total_amount: '3.00',
    agreement_accepted: true,
    fulfillment: order,
  })
  const payment = { payment_id: '1', payment_no: 'number-1', paid_amount: '3.00', paid_at }
  expect(fakeMain.calls(FULFIL)).toEqual([
    { ...order, ...payment, order_id: 'order-1', order_no: '1', isEarlierOrder: false },
  ])
})
