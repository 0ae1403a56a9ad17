import type { Account } from '../accounts/accounts'
import { type Html, html } from './html'
import { logoImage, type Page, page } from './page'

export const ORDERS_PATH = '/dashboard/account/media-delivery'

interface AccountPage extends Omit<Page, 'body'> {
  account: Account
  content: Html | Html[]
}

/** A page of the web dashboard, below the bar with its links and the account's name. */
export const accountPage = ({ account, title, content, ...rest }: AccountPage) =>
  page({
    ...rest,
    title: `${title} · Sorvent`,
    body: html`<header class="top">
  ${logoImage}<span class="name">Sorvent</span>
  <a href="/dashboard">我的账户</a>
  <a href="${ORDERS_PATH}">媒体订单</a>
  <span class="secondary">${account.name}</span>
  <form method="post" action="/dashboard/logout"><button class="button">退出登录</button></form>
</header>
<main class="sheet">${content}</main>`,
  })
