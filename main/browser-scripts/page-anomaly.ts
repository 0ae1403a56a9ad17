import type { AnomalyConfig, AnomalyKind } from '../../common/schemas/workflows'
import { fullText } from './_components'
import { type Conversation, PageAroundConversation } from './_conversation'
import { DIALOG, dialogSelectors, hasPasswordField, loginFrameAddresses } from './_login-signs'
import { readPageText } from './_page-text'

const loginDefaults = {
  titleKeywords: ['login', 'signin', 'sign-in', '登录', '登陆'],
  iframeSrcPatterns: loginFrameAddresses,
  overlayKeywords: ['扫码登录', 'login', 'sign in'],
  overlaySelectors: dialogSelectors,
}
const captchaDefaults = {
  keywords: ['captcha', 'verify', '机器人', '验证', '人机', 'recaptcha', 'hcaptcha', 'turnstile'],
  iframeSrcPatterns: ['captcha', 'recaptcha', 'hcaptcha', 'turnstile'],
}
const rateLimitSelectors = [
  '[class*="modal"]',
  DIALOG,
  '[class*="overlay"]',
  '[class*="popup"]',
  '[role="dialog"]',
]
const banDefaults = {
  keywords: ['违反用户使用规范', '已被禁言', '账号已被封禁', '账号异常', '违规禁言'],
  selectors: [
    '[class*="alert"]',
    '[class*="notice"]',
    '[class*="banner"]',
    '[class*="warning"]',
    '[class*="toast"]',
    '[role="alert"]',
    '[class*="modal"]',
    DIALOG,
  ],
}
const captchaElements = '[class*="captcha"], [id*="captcha"], [class*="verify"], [class*="challenge"]'

const PAGE_TEXT_LENGTH = 3000
const ELEMENT_TEXT_LENGTH = 1000

/**
 * Returns the first sign of a login prompt, captcha, rate limit or ban that blocks the page. The words of the
 * conversation do not count.
 */
export default function pageAnomaly({
  anomalyConfig,
  ...conversation
}: Conversation & { anomalyConfig?: AnomalyConfig }): AnomalyKind | null {
  const config = anomalyConfig?.anomaly_config ?? anomalyConfig ?? {}
  const login = { ...loginDefaults, ...config.login }
  const captcha = { ...captchaDefaults, ...config.captcha }
  const limit = config.rate_limit ?? config.rateLimit
  const ban = config.account_banned ?? config.accountBanned

  const page = new PageAroundConversation(conversation)
  const { body } = document
  // biome-ignore lint/performance/useDomNodeTextContent: the text of hidden parts doesn't count
  const visibleText = (element: HTMLElement) => (element === body ? readPageText() : element.innerText)
  const pageText = (body ? page.textOf(body, visibleText) : '').slice(0, PAGE_TEXT_LENGTH)

  const title = document.title.replace(conversation.question ?? '', '')
  if (hasPasswordField() && mentions(`${location.href}\n${title}`, login.titleKeywords)) return 'login_page'

  const frames = page
    .findAll('iframe')
    .filter(isVisible)
    .map(frame => (frame as HTMLIFrameElement).src)
  if (frames.some(source => mentions(source, login.iframeSrcPatterns))) return 'login_iframe'
  if (frames.some(source => mentions(source, captcha.iframeSrcPatterns))) return 'captcha'
  if (page.findAll(captchaElements).length) return 'captcha'
  if (hasPasswordField() && mentions(pageText, captcha.keywords)) return 'captcha'

  /** Checks whether a large enough element within the viewport's height contains one of the keywords. */
  const shows = (selectors: readonly string[], keywords: readonly string[], width: number, height: number) =>
    selectors.some(selector =>
      page.findAll(selector).some(element => {
        const box = element.getBoundingClientRect()
        if (box.width < width || box.height < height || box.top > innerHeight || box.bottom < 0) return false
        const text = page.textOf(element, fullText)
        return mentions(text.slice(0, ELEMENT_TEXT_LENGTH), keywords)
      }),
    )

  const main = document.getElementById('ice-container') ?? document.body
  const isBlurred = main && getComputedStyle(main).filter.includes('blur')
  if (isBlurred && mentions(pageText, login.overlayKeywords)) return 'login_overlay'
  if (shows(login.overlaySelectors, login.overlayKeywords, 100, 100)) return 'login_overlay'

  if (limit?.keywords?.length && shows(limit.selectors ?? rateLimitSelectors, limit.keywords, 100, 50))
    return 'rate_limit'

  const banKeywords = ban?.keywords?.length ? ban.keywords : banDefaults.keywords
  if (ban?.enabled !== false && shows(ban?.selectors ?? banDefaults.selectors, banKeywords, 50, 10))
    return 'account_banned'
  return null
}

const mentions = (text: string, keywords: readonly string[]) => {
  const lowerCase = text.toLowerCase()
  return keywords.some(keyword => lowerCase.includes(keyword.toLowerCase()))
}

const isVisible = (frame: Element) => {
  const { width, height } = frame.getBoundingClientRect()
  return width > 0 && height > 0
}
