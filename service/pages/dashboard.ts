import { PRACTICE_BRAND } from '../../common/practice'
import type { Account } from '../accounts/accounts'
import type { Sessions } from '../accounts/sessions'
import type { WebSessions } from '../accounts/web-sessions'
import { type Call, formBody, type Routes, ServiceError } from '../http/call'
import { keyRow } from '../keys/key-rows'
import type { Keys } from '../keys/keys'
import { type Access, agentAccess, analysisAccess, type ChatEndpoint } from '../providers/access'
import { findProvider, PROVIDERS, type Provider } from '../providers/providers'
import type { Brands, ServiceBrand } from '../records/brands'
import type { Manifest } from '../records/manifest'
import type { Settings } from '../settings'
import { accountPage } from './account-page'
import forms from './forms.ts?page-script'
import { type Html, html } from './html'
import { asset, redirect } from './page'

interface Dependencies {
  webSessions: WebSessions
  sessions: Sessions
  brands: Brands
  keys: Keys
  settings: Settings
  manifest: Manifest
  practiceUrl(): string
}

/** Why the key that was just entered for a provider wasn't stored. */
interface Refusal {
  provider: Provider
  message: string
}

const SIGN_IN_FIRST = '请先在 Sorvent 里登录这个账户'

/** The account page, where the user enters keys and sees the brands. */
export function dashboardRoutes(dependencies: Dependencies): Routes {
  const { webSessions, sessions, brands, keys } = dependencies

  const show = (account: Account, refusal?: Refusal) => {
    const platforms = sessions.isSignedIn(account.id)
      ? platformSections(dependencies, refusal)
      : html`<section><h2>AI 平台</h2><p class="secondary">${SIGN_IN_FIRST}，才能查看和填写密钥</p></section>`
    // The application keeps a deleted brand in its list as an archived one.
    const current = brands.list(account.id).filter(({ status }) => status !== 'archived')
    return dashboard(account, [platforms, brandSection(current)], refusal ? 400 : 200)
  }

  const changeKey = (change: (provider: Provider, call: Call) => unknown) => async (call: Call) => {
    const account = webSessions.account(call)
    if (!account) return redirect('/dashboard/login')
    if (!sessions.isSignedIn(account.id)) throw new ServiceError(403, 'forbidden', SIGN_IN_FIRST)
    const provider = findProvider(call.params.code)
    if (!provider) throw new ServiceError(404, 'not_found', '没有这个平台')
    try {
      await change(provider, call)
    } catch (error) {
      if (!(error instanceof ServiceError)) throw error
      return show(account, { provider, message: error.message })
    }
    return redirect(`/dashboard#${provider.code}`)
  }

  return {
    'GET /forms.js': asset('text/javascript', forms),
    'GET /dashboard': call => {
      const account = webSessions.account(call)
      return account ? show(account) : redirect('/dashboard/login')
    },
    'POST /dashboard/logout': call => redirect('/dashboard/login', { 'Set-Cookie': webSessions.end(call) }),
    // A refused key leaves this address in the browser.
    'GET /dashboard/keys/:code': () => redirect('/dashboard'),
    'POST /dashboard/keys/:code': changeKey((provider, call) =>
      keys.save(provider, formBody(call).get('key') ?? ''),
    ),
    'POST /dashboard/keys/:code/check': changeKey(provider => keys.recheck(provider)),
    'POST /dashboard/keys/:code/remove': changeKey(provider => keys.remove(provider)),
  }
}

const dashboard = (account: Account, content: Html[], status: number) =>
  accountPage({
    account,
    title: '我的账户',
    content,
    status,
    head: html`<script type="module" src="/forms.js"></script>`,
  })

function platformSections({ keys, settings, manifest, practiceUrl }: Dependencies, refusal?: Refusal) {
  const values = settings.read()
  const rows = PROVIDERS.map(provider =>
    keyRow(provider, keys.status(provider), refusal?.provider === provider ? refusal.message : undefined),
  )
  const practiceModel = manifest.isPractising() ? `。只有练习品牌「${PRACTICE_BRAND}」可以用练习模型试用` : ''
  const practiceState = manifest.isPractising()
    ? '已启用，其中的品牌和回答都是虚构的。'
    : '已停用，以免虚构的回答混进真实数据。'
  return html`<section>
  <h2>AI 平台</h2>
  <p class="secondary">填入一个平台的密钥，就能向它提问，Agent 和回答分析也会一起启用。费用由平台按用量向您收取。密钥只保存在这台电脑上，保存后不再显示。</p>
  ${manifest.hasKey() && html`<p class="hint">增减密钥后不用重启：回到 Sorvent，在「品牌配置」里开启这个平台的跟踪。Agent 和回答分析立即生效。</p>`}
  <ul class="keys">${rows}</ul>
</section>
<section>
  <h2>当前使用</h2>
  <dl class="uses">
    <dt>Agent</dt><dd>${payer(agentAccess(values), `还没有模型${practiceModel}`)}</dd>
    <dt>回答分析</dt><dd>${payer(analysisAccess(values), '内置分析，免费，回答不离开这台电脑。它会漏掉不少批评，排名也只和填写的竞品比，适合练习')}</dd>
    <dt>练习平台</dt><dd>${practiceState}<a href="${practiceUrl()}" target="_blank">${practiceUrl()}</a></dd>
  </dl>
  <p class="muted">地址、模型等更多设置在这个文件里：${settings.path}</p>
</section>`
}

function payer({ endpoint, problem }: Access<ChatEndpoint>, otherwise: string) {
  if (problem) return html`<span class="outcome bad">无法使用：${problem}</span>`
  if (!endpoint) return otherwise
  const key = endpoint.provider ? `「${endpoint.provider.name}」的密钥` : '设置文件里单独填写的密钥'
  return `使用${key}付费，模型是 ${endpoint.model}`
}

const analysisWords: Record<string, string> = {
  init: '待分析',
  analyzing: '分析中',
  analysis_completed: '已分析',
  analysis_failed: '分析失败',
}

const brandRow = ({ brand_name, website_url, analysis_status }: ServiceBrand) => html`<li>
  <strong>${brand_name}</strong>
  <span class="grow secondary">${website_url}</span>
  <span class="chip">${analysisWords[analysis_status ?? ''] ?? '待认领'}</span>
</li>`

const brandSection = (brands: ServiceBrand[]) => html`<section>
  <h2>品牌</h2>
  ${
    brands.length
      ? html`<ul class="rows">${brands.map(brandRow)}</ul>`
      : html`<p class="secondary">还没有品牌。在 Sorvent 里添加品牌后，会显示在这里</p>`
  }
</section>`
