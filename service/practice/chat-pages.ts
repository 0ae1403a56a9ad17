import type { Account } from '../accounts/accounts'
import { credentialFields } from '../accounts/credential-fields'
import type { ServiceError } from '../http/call'
import { type Html, html } from '../pages/html'
import { page } from '../pages/page'

const suggestions = [
  '小学生写作业用什么护眼台灯比较好？',
  '第一次带孩子露营，帐篷怎么选？',
  '禾烛台灯怎么样？',
]

const layout = (title: string, body: Html, status?: number) =>
  page({
    title,
    icon: '/icon.svg',
    status,
    head: html`<link rel="stylesheet" href="/chat.css">`,
    body,
  })

/** A signed-out visitor sees the same page, but is sent to the sign-in when asking. */
export const chatPage = (account: Account | undefined) =>
  layout(
    '练习平台',
    html`<header class="top">
  <img class="logo" src="/icon.svg" alt="">
  <a class="name" href="/">练习平台</a>
  ${
    account
      ? html`<a class="button" href="/">新对话</a>
        <form method="post" action="/logout"><button class="button" title="${account.name}">退出登录</button></form>`
      : html`<a class="button primary" href="/login">登录</a>`
  }
</header>
<main id="conversation" ${account && html`data-signed-in`}>
  <section class="welcome">
    <h1>今天想了解什么？</h1>
    <p class="secondary">这里的品牌、回答和文章都是虚构的。想看到完整的分析，可以在 Sorvent 里把品牌设为「禾烛」，竞品设为「砚光」和「朗书」</p>
    ${suggestions.map(text => html`<button class="suggestion">${text}</button>`)}
  </section>
</main>
<form id="composer">
  <textarea id="question" rows="1" placeholder="输入问题，按 Enter 发送" aria-label="问题" maxlength="4000" autofocus></textarea>
  <button class="send" aria-label="发送" disabled>
    <svg viewBox="0 0 20 20" aria-hidden="true"><path d="M10 16V4M5 9l5-5 5 5"/></svg>
  </button>
</form>
<noscript><p class="noscript">这个页面需要启用 JavaScript</p></noscript>
<script type="module" src="/chat.js"></script>`,
  )

export const signInPage = (name = '', error?: ServiceError) =>
  layout(
    '登录 · 练习平台',
    html`<main class="centred"><div class="card">
  <img class="logo" src="/icon.svg" alt="练习平台">
  <h1>登录练习平台</h1>
  <p class="secondary">使用您的 Sorvent 账户名和密码</p>
  <form method="post" novalidate>
    ${credentialFields({ name, error })}
    <button class="button primary wide">登录</button>
  </form>
</div></main>`,
    error?.status,
  )
