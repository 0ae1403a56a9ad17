import { BEIJING_UTC_OFFSET_MS } from '../../common/business-day'
import type { Account } from '../accounts/accounts'
import type { Authenticate } from '../accounts/api'
import type { WebSessions } from '../accounts/web-sessions'
import { type Call, type Handler, ok, type Routes, ServiceError } from '../http/call'
import { accountPage, ORDERS_PATH } from '../pages/account-page'
import { type Html, html } from '../pages/html'
import { redirect } from '../pages/page'
import type { Order, OrderItem, Orders } from './orders'

const STATE_CHIPS: Record<Order['progress'] | OrderItem['delivery_result'], Html> = {
  delivering: html`<span class="chip warning">出稿中</span>`,
  completed: html`<span class="chip">已完结</span>`,
  pending: html`<span class="chip warning">待处理</span>`,
  processing: html`<span class="chip warning">发布中</span>`,
  success: html`<span class="chip good">已发布</span>`,
  failed: html`<span class="chip bad">发布失败</span>`,
}

const PRACTICE_NOTE = html`<p class="muted">练习订单没有真实扣款，文章只出现在这台电脑的练习网站上</p>`

/** An account's paid orders, for the application and as pages of the web dashboard. */
export function orderRoutes(authenticate: Authenticate, webSessions: WebSessions, orders: Orders): Routes {
  const orderOf = ({ params }: Call, account: Account) => {
    const order = orders.find(account.id, params.id)
    if (!order) throw new ServiceError(404, 'not_found', '这个账户没有这笔订单')
    return order
  }
  const signedInPage =
    (title: string, content: (call: Call, account: Account) => Html): Handler =>
    call => {
      const account = webSessions.account(call)
      if (!account) return redirect(`/dashboard/login?next=${encodeURIComponent(call.url.pathname)}`)
      return accountPage({ account, title, content: content(call, account) })
    }

  return {
    'GET /api/v1/media-delivery/orders/:id': authenticate((call, { account }) => ok(orderOf(call, account))),
    [`GET ${ORDERS_PATH}`]: signedInPage('媒体订单', (_, account) => orderList(orders.list(account.id))),
    [`GET ${ORDERS_PATH}/:id`]: signedInPage('订单详情', (call, account) =>
      orderDetail(orderOf(call, account)),
    ),
  }
}

const beijingTime = (iso: string) =>
  new Date(Date.parse(iso) + BEIJING_UTC_OFFSET_MS).toISOString().slice(0, 16).replace('T', ' ')

const orderRow = (order: Order) => html`<li>
  <a class="grow" href="${ORDERS_PATH}/${encodeURIComponent(order.id)}">${order.article_title}</a>
  <time class="muted">${beijingTime(order.paid_at)}</time>
  <span class="secondary">${order.items.length} 家媒体</span>
  <span>¥${order.amount}</span>
  ${STATE_CHIPS[order.progress]}
</li>`

const orderList = (orders: Order[]) => html`<section>
  <h2>媒体订单</h2>
  ${
    orders.length
      ? html`<ul class="rows">${orders.map(orderRow)}</ul>${PRACTICE_NOTE}`
      : html`<p class="secondary">还没有订单。在 Sorvent 的知识库里打开文章，点击「发布」，再选择「第三方媒体代发」</p>`
  }
</section>`

const itemRow = (item: OrderItem) => html`<li>
  <strong>${item.platform_name}</strong>
  <span class="grow secondary" title="${item.failure_message}">${
    item.publish_url ? html`<a href="${item.publish_url}" target="_blank">查看文章</a>` : item.failure_message
  }</span>
  <span>¥${item.price}</span>
  ${STATE_CHIPS[item.delivery_result]}
</li>`

const orderDetail = (order: Order) => html`<section>
  <h2>${order.article_title}</h2>
  <dl class="uses">
    <dt>订单号</dt><dd>${order.order_no}</dd>
    <dt>支付时间</dt><dd>${beijingTime(order.paid_at)}</dd>
    <dt>金额</dt><dd>¥${order.amount}</dd>
    <dt>状态</dt><dd>${STATE_CHIPS[order.progress]}</dd>
  </dl>
  ${PRACTICE_NOTE}
</section>
<section>
  <h2>媒体</h2>
  <ul class="rows">${order.items.map(itemRow)}</ul>
</section>`
