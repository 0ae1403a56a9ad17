import type { OutgoingHttpHeaders } from 'node:http'
import { signInProof } from '../../common/local-service'
import { type Call, formBody, type Reply, type Routes, ServiceError } from '../http/call'
import backdrop from '../pages/backdrop.ts?page-script'
import { html } from '../pages/html'
import { asset, logoImage, page, redirect } from '../pages/page'
import type { Account, Accounts } from './accounts'
import { credentialFields } from './credential-fields'
import { hashOf } from './sessions'
import type { SignInCodes } from './sign-in-codes'
import type { WebSessions } from './web-sessions'

/** The application's own deep link, which is the only address that codes are sent to. */
const APPLICATION_CALLBACK = 'velmora://auth/callback'

/**
 * The web sign-in. The application sends the browser to "desktop-bridge", which finishes by opening the application
 * with a code. That page always asks for the password, because every local port receives the browser's cookie. The
 * plain login page leads to the dashboard and creates no accounts.
 */
export function signInRoutes(
  accounts: Accounts,
  sessions: WebSessions,
  codes: SignInCodes,
  applicationKey: string | undefined,
  hasModelKey: () => boolean,
): Routes {
  const returnToApplication = (account: Account, { url }: Call, headers = {}) => {
    const { state, challenge } = bridgeRequest(url, applicationKey)
    const code = codes.issue(account.id, state, challenge)
    return returnPage(
      `${APPLICATION_CALLBACK}?${new URLSearchParams({ code, state })}`,
      headers,
      hasModelKey(),
    )
  }

  const submit = async (call: Call, finish: (account: Account, headers: OutgoingHttpHeaders) => Reply) => {
    const form = formBody(call)
    const name = form.get('name') ?? ''
    const password = form.get('password') ?? ''
    const creating = mayCreate(call.url) && call.url.searchParams.has('create')
    try {
      const account = await (creating ? accounts.create(name, password) : accounts.signIn(name, password))
      return finish(account, { 'Set-Cookie': sessions.start(account.id) })
    } catch (error) {
      if (!(error instanceof ServiceError) || error.status === 500) throw error
      return signInPage({ url: call.url, creating, isFirst: !accounts.exist(), name, error })
    }
  }

  const askWho = ({ url }: Call) => {
    const isFirst = !accounts.exist()
    return signInPage({
      url,
      creating: mayCreate(url) && (isFirst || url.searchParams.has('create')),
      isFirst,
    })
  }

  return {
    'GET /backdrop.js': asset('text/javascript', backdrop),

    'GET /dashboard/login': call => (sessions.account(call) ? redirect(nextPage(call)) : askWho(call)),
    'POST /dashboard/login': call => submit(call, (_, headers) => redirect(nextPage(call), headers)),

    'GET /dashboard/login/desktop-bridge': call => {
      bridgeRequest(call.url, applicationKey)
      return askWho(call)
    },
    'POST /dashboard/login/desktop-bridge': call => {
      bridgeRequest(call.url, applicationKey)
      return submit(call, (account, headers) => returnToApplication(account, call, headers))
    },
  }
}

/** Returns the page that asked for the sign-in. Only dashboard paths count, so a link cannot lead elsewhere. */
function nextPage({ url }: Call) {
  const next = url.searchParams.get('next') ?? ''
  return /^\/dashboard\/account\/[\w/-]+$/.test(next) ? next : '/dashboard'
}

const mayCreate = ({ pathname }: URL) => pathname.endsWith('/desktop-bridge')

function bridgeRequest({ searchParams }: URL, applicationKey: string | undefined) {
  const state = searchParams.get('state') ?? ''
  const challenge = searchParams.get('code_challenge') ?? ''
  // Other users of this computer can reach the port too; tokens would let them spend the owner's model keys.
  const isProven =
    !applicationKey ||
    hashOf(searchParams.get('proof') ?? '') === hashOf(signInProof(applicationKey, challenge))
  const isOurs = isProven && searchParams.get('redirect') === APPLICATION_CALLBACK
  if (!isOurs || !state || state.length > 200 || !/^[\w-]{43}$/.test(challenge))
    throw new ServiceError(
      400,
      'invalid_sign_in',
      '这个登录请求无效。请回到 Sorvent，重新点击「使用网页登录」',
    )
  return { state, challenge }
}

/** Returns the URL of the same page with another choice selected, keeping the application's parameters. */
function withChoice({ searchParams }: URL, choice: 'create' | 'existing') {
  const kept = [...searchParams].filter(([name]) => name !== 'create' && name !== 'existing')
  return `?${new URLSearchParams([...kept, [choice, '1']])}`
}

const script = html`<script type="module" src="/backdrop.js"></script>`
const decoration = html`<div class="backdrop" aria-hidden="true"></div>`

interface SignIn {
  url: URL
  creating: boolean
  /** True when no account exists yet. */
  isFirst: boolean
  name?: string
  error?: ServiceError
}

function signInPage({ url, creating, isFirst, name = '', error }: SignIn) {
  return page({
    title: `${creating ? '创建账户' : '登录'} · Sorvent`,
    status: error?.status,
    head: script,
    body: html`${decoration}
<main class="centred"><div class="card">
  ${logoImage}
  <h1>${creating ? '创建账户' : '欢迎回来'}</h1>
  <p class="secondary">${creating ? '账户只保存在这台电脑上' : '登录您的账户以继续使用'}</p>
  <form method="post" novalidate action="${withChoice(url, creating ? 'create' : 'existing')}">
    ${credentialFields({ name, error, creating })}
    <button class="button primary wide">${creating ? '创建并登录' : '登录'}</button>
  </form>
  ${!mayCreate(url) && html`<p class="muted foot">还没有账户？请打开 Sorvent，点击「使用网页登录」创建</p>`}
  ${!creating && mayCreate(url) && html`<p class="muted foot">还没有账户？<a href="${withChoice(url, 'create')}">创建账户</a></p>`}
  ${creating && !isFirst && html`<p class="muted foot">已有账户？<a href="${withChoice(url, 'existing')}">直接登录</a></p>`}
  ${error?.code === 'account_credentials' && html`<p class="muted foot">密码无法找回。忘记时请创建新账户，品牌和资料仍会保留</p>`}
  <p class="muted foot">${creating ? '创建账户' : '登录'}即表示您同意<a href="/terms" target="_blank">《用户协议》</a>和<a href="/privacy" target="_blank">《隐私政策》</a></p>
</div></main>`,
  })
}

const returnPage = (address: string, headers: OutgoingHttpHeaders, hasModelKey: boolean) =>
  page({
    title: '登录成功 · Sorvent',
    headers,
    head: html`<meta http-equiv="refresh" content="0;url=${address}">${script}`,
    body: html`${decoration}
<main class="centred"><div class="card">
  ${logoImage}
  <h1>登录成功</h1>
  <p class="secondary">正在回到 Sorvent。浏览器询问时，请允许打开应用</p>
  <div class="stack"><a class="button primary wide" href="${address}">打开 Sorvent</a></div>
  ${!hasModelKey && html`<p class="hint">还没有填写 AI 平台的密钥，暂时只能练习。<a class="next" href="/dashboard" target="_blank">去填写密钥</a></p>`}
  <p class="muted foot">应用打开后，可以关闭这个页面</p>
</div></main>`,
  })
