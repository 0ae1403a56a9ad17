import type { Account } from '../accounts/accounts'
import type { WebSessions } from '../accounts/web-sessions'
import type { Routes } from '../http/call'
import type { Brands, ServiceBrand } from '../records/brands'
import type { PlatformStatus } from '../records/manifest'
import { Html, html } from './html'
import { markdownToHtml } from './markdown'
import { logoImage, page, redirect, sharedAssets } from './page'
import privacy from './privacy.md?raw'
import support from './support.md?raw'
import terms from './terms.md?raw'

interface Dependencies {
  sessions: WebSessions
  brands: Brands
  platforms(): PlatformStatus[]
  settingsPath: string
}

/** What a signed-in user can look up in the browser, and the texts that the application links to. */
export const siteRoutes = ({ sessions, brands, platforms, settingsPath }: Dependencies): Routes => ({
  ...sharedAssets,
  'GET /': () => redirect('/dashboard'),
  'GET /terms': () => documentPage('用户协议', terms),
  'GET /privacy': () => documentPage('隐私政策', privacy),
  'GET /contact/support': () => documentPage('反馈与支持', support),

  'GET /dashboard': call => {
    const account = sessions.account(call)
    if (!account) return redirect('/dashboard/login')
    return dashboard(account, brands.list(account.id), platforms(), settingsPath)
  },
  'POST /dashboard/logout': call => redirect('/dashboard/login', { 'Set-Cookie': sessions.end(call) }),
})

const documentPage = (title: string, markdown: string) =>
  page({
    title: `${title} · Sorvent`,
    body: html`<header class="top">${logoImage}<span class="name">Sorvent</span></header>
<main class="sheet"><article class="document">${new Html(markdownToHtml(markdown))}</article></main>`,
  })

const analysisWords: Record<string, string> = {
  init: '待分析',
  analyzing: '分析中',
  analysis_completed: '已分析',
  analysis_failed: '分析失败',
}

const dashboard = (
  account: Account,
  brands: ServiceBrand[],
  platforms: PlatformStatus[],
  settingsPath: string,
) =>
  page({
    title: '我的账户 · Sorvent',
    body: html`<header class="top">
  ${logoImage}<span class="name">Sorvent</span>
  <span class="secondary">${account.name}</span>
  <form method="post" action="/dashboard/logout"><button class="button">退出登录</button></form>
</header>
<main class="sheet">
  <section>
    <h2>品牌</h2>
    ${
      brands.length
        ? html`<ul class="rows">${brands.map(
            brand => html`<li>
              <strong>${brand.brand_name}</strong>
              <span class="grow secondary">${brand.website_url}</span>
              <span class="chip">${analysisWords[brand.analysis_status ?? ''] ?? '待认领'}</span>
            </li>`,
          )}</ul>`
        : html`<p class="secondary">还没有品牌。在 Sorvent 里添加品牌后，会显示在这里</p>`
    }
  </section>
  <section>
    <h2>AI 平台</h2>
    <ul class="rows">${platforms.map(
      ({ name, isActive, how }) => html`<li>
        <span class="grow">${name}</span>
        <span class="${isActive ? 'chip good' : 'chip'}">${isActive ? how : '未设置'}</span>
      </li>`,
    )}</ul>
    <p class="muted">在设置文件里填写平台的地址、模型和密钥后，即可向它提问：<br>${settingsPath}</p>
  </section>
</main>`,
  })
