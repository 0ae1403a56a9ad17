/**
 * Everything that the maker supplies: each value can be replaced by an environment variable of the given name.
 * Read when asked, so that what start-up finds (environment files, the local service's address) counts.
 */
const settings = {
  /** Base address of the service. Empty: the application starts its own local service and uses that. */
  serviceUrl: { variable: 'VELMORA_SERVICE_URL', value: '' },
  /** Where the local service listens; when the port is taken, another one serves. */
  servicePort: { variable: 'VELMORA_SERVICE_PORT', value: '8000' },
  /** Update feed; empty: the service's own. */
  updateUrl: { variable: 'VELMORA_UPDATE_URL', value: '' },
  /** Ed25519, SPKI in DER, base64. Once it is set, only updates signed with its private half are installed. */
  updatePublicKey: { variable: 'VELMORA_UPDATE_PUBLIC_KEY', value: '' },
  /** Usage analytics; empty: the service's own endpoint. */
  analyticsUrl: { variable: 'VELMORA_ANALYTICS_URL', value: '' },
  /** Names the application to the analytics endpoint; set to nothing it switches analytics off. */
  analyticsClientId: {
    variable: 'VELMORA_ANALYTICS_CLIENT_ID',
    value: '1ddd6d44-caf8-414d-b1c4-fb357db91d57',
    canBeEmpty: true,
  },
  analyticsClientSecret: { variable: 'VELMORA_ANALYTICS_CLIENT_SECRET', value: '' },
  /** Keys the hash under which people appear in analytics. */
  analyticsSalt: { variable: 'VELMORA_ANALYTICS_SALT', value: '' },
  /** Base address of the optional service that parses scanned documents. Empty: there is none. */
  remoteParserUrl: { variable: 'VELMORA_REMOTE_PARSER_URL', value: '' },
  webFontStyleOrigin: { variable: 'VELMORA_FONT_STYLE_ORIGIN', value: 'https://fonts.velmora.localhost' },
  webFontFileOrigin: { variable: 'VELMORA_FONT_FILE_ORIGIN', value: 'https://font-files.velmora.localhost' },
  /** The payment provider's domains: pages that the checkout shows may come from any host below them. */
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

/** The product's name in texts. */
export const APP_NAME = 'Sorvent'

export type Setting = keyof typeof settings

export function setting(name: Setting, env: Record<string, string | undefined> = process.env): string {
  const { variable, value, canBeEmpty }: { variable: string; value: string; canBeEmpty?: boolean } =
    settings[name]
  return env[variable] || (canBeEmpty && env[variable] === '' ? '' : value)
}

export const chatSiteUrls = (env: Record<string, string | undefined>) => ({
  doubao: setting('doubaoUrl', env),
  deepseek: setting('deepseekUrl', env),
  yuanbao: setting('yuanbaoUrl', env),
  qwen: setting('qwenUrl', env),
  kimi: setting('kimiUrl', env),
  yiyan: setting('yiyanUrl', env),
})
