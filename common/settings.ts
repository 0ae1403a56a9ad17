import type { AiPlatformCode } from './ai-platforms'

/**
 * The values that the maker supplies. Each can be overridden by the named environment variable. They are read on
 * every use, so that values found during start-up (environment files, the local service's URL) apply.
 */
const settings = {
  /** The service's base URL. When it is empty, the application starts and uses its own local service. */
  serviceUrl: { variable: 'VELMORA_SERVICE_URL', value: '' },
  /** The port of the local service. If it is taken, another one is used. If this is not set, each run keeps the last port. */
  servicePort: { variable: 'VELMORA_SERVICE_PORT', value: '8000' },
  /** The time between two steps of the analysis queue, in milliseconds. */
  analysisPollMs: { variable: 'VELMORA_ANALYSIS_POLL_MS', value: '30000' },
  /** The URL of the update feed. When it is empty, the service's own feed is used. */
  updateUrl: { variable: 'VELMORA_UPDATE_URL', value: '' },
  /** An Ed25519 key as base64 DER (SPKI). When it is set, only updates signed with the private key are installed. */
  updatePublicKey: { variable: 'VELMORA_UPDATE_PUBLIC_KEY', value: '' },
  /** The URL for usage analytics. When it is empty, the service's own endpoint is used. */
  analyticsUrl: { variable: 'VELMORA_ANALYTICS_URL', value: '' },
  /** Identifies the application to the analytics endpoint. An empty value turns analytics off. */
  analyticsClientId: {
    variable: 'VELMORA_ANALYTICS_CLIENT_ID',
    value: '1ddd6d44-caf8-414d-b1c4-fb357db91d57',
    canBeEmpty: true,
  },
  analyticsClientSecret: { variable: 'VELMORA_ANALYTICS_CLIENT_SECRET', value: '' },
  /** The key of the hash that anonymises users in analytics. */
  analyticsSalt: { variable: 'VELMORA_ANALYTICS_SALT', value: '' },
  /** Base address of the optional service that parses scanned documents. Empty: there is none. */
  remoteParserUrl: { variable: 'VELMORA_REMOTE_PARSER_URL', value: '' },
  webFontStyleOrigin: { variable: 'VELMORA_FONT_STYLE_ORIGIN', value: 'https://fonts.velmora.localhost' },
  webFontFileOrigin: { variable: 'VELMORA_FONT_FILE_ORIGIN', value: 'https://font-files.velmora.localhost' },
  /** The payment provider's domains. The checkout may show pages from any of their subdomains. */
  paymentDomain: { variable: 'VELMORA_PAYMENT_DOMAIN', value: 'payment.velmora.localhost' },
  paymentAssetDomain: { variable: 'VELMORA_PAYMENT_ASSET_DOMAIN', value: 'payment-assets.velmora.localhost' },
  paymentSandboxDomain: {
    variable: 'VELMORA_PAYMENT_SANDBOX_DOMAIN',
    value: 'payment-sandbox.velmora.localhost',
  },
  /** Serves the mobile article pages of 今日头条, whose titles show whether an article is online. */
  toutiaoMobileHost: { variable: 'VELMORA_TOUTIAO_MOBILE_HOST', value: 'm.toutiao.com' },
  /** The chat sites behind the quick links of the browser tab. */
  doubaoUrl: { variable: 'VELMORA_DOUBAO_URL', value: 'https://www.doubao.com' },
  deepseekUrl: { variable: 'VELMORA_DEEPSEEK_URL', value: 'https://chat.deepseek.com' },
  yuanbaoUrl: { variable: 'VELMORA_YUANBAO_URL', value: 'https://yuanbao.tencent.com' },
  qwenUrl: { variable: 'VELMORA_QWEN_URL', value: 'https://www.tongyi.com' },
  kimiUrl: { variable: 'VELMORA_KIMI_URL', value: 'https://www.kimi.com' },
  yiyanUrl: { variable: 'VELMORA_YIYAN_URL', value: 'https://yiyan.baidu.com' },
} as const

/** The product name shown to users. */
export const APP_NAME = 'Sorvent'

type Setting = keyof typeof settings

export function setting(name: Setting, env: Record<string, string | undefined> = process.env): string {
  const { variable, value, canBeEmpty }: { variable: string; value: string; canBeEmpty?: boolean } =
    settings[name]
  return env[variable] || (canBeEmpty && env[variable] === '' ? '' : value)
}

/** In the order in which the browser tab offers them. */
export const chatSiteUrls = (env: Record<string, string | undefined>): Record<AiPlatformCode, string> => ({
  doubao: setting('doubaoUrl', env),
  deepseek: setting('deepseekUrl', env),
  yuanbao: setting('yuanbaoUrl', env),
  qwen: setting('qwenUrl', env),
  kimi: setting('kimiUrl', env),
  wenxin: setting('yiyanUrl', env),
})
