import type { AnomalyConfig } from '../../common/schemas/workflows'
import type { AnomalyKind } from '../search/anomalies'
import { dialogClasses, hasPasswordField, loginFrameAddresses } from './_login-signs'
import { readPageText } from './_page-text'

const loginDefaults = {
  titleKeywords: ['login', 'signin', 'sign-in', '登录', '登陆'],
  iframeSrcPatterns: loginFrameAddresses,
  overlayKeywords: ['扫码登录', 'login', 'sign in'],
  overlaySelectors: dialogClasses.map(name => `[class*="${name}"]`),
}
const captchaDefaults = {
  keywords: ['captcha', 'verify', '机器人', '验证', '人机', 'recaptcha', 'hcaptcha', 'turnstile'],
  iframeSrcPatterns: ['captcha', 'recaptcha', 'hcaptcha', 'turnstile'],
}
const rateLimitSelectors = [
  '[class*="modal"]',
  '[class*="dialog"]',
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
    '[class*="dialog"]',
  ],
}
const captchaElements = '[class*="captcha"], [id*="captcha"], [class*="verify"], [class*="challenge"]'

const PAGE_TEXT_LENGTH = 3000
const ELEMENT_TEXT_LENGTH = 1000

/** Returns the first sign of a login prompt, captcha, rate limit or ban that blocks the page. */
export default function pageAnomaly({
  anomalyConfig,
}: {
  anomalyConfig?: AnomalyConfig
}): AnomalyKind | null {
  const config = anomalyConfig?.anomaly_config ?? anomalyConfig ?? {}
  const login = { ...loginDefaults, ...config.login }
  const captcha = { ...captchaDefaults, ...config.captcha }
  const limit = config.rate_limit ?? config.rateLimit
  const ban = config.account_banned ?? config.accountBanned

  const pageText = readPageText().slice(0, PAGE_TEXT_LENGTH)

  if (hasPasswordField() && mentions(`${location.href}\n${document.title}`, login.titleKeywords))
    return 'login_page'

  const frames = [...document.querySelectorAll('iframe')].filter(isVisible).map(({ src }) => src)
  if (frames.some(source => mentions(source, login.iframeSrcPatterns))) return 'login_iframe'
  if (frames.some(source => mentions(source, captcha.iframeSrcPatterns))) return 'captcha'
  if (document.querySelector(captchaElements)) return 'captcha'
  if (hasPasswordField() && mentions(pageText, captcha.keywords)) return 'captcha'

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

/** Checks whether a large enough element within the viewport's height contains one of the keywords. */
const shows = (selectors: readonly string[], keywords: readonly string[], width: number, height: number) =>
  selectors.some(selector =>
    [...document.querySelectorAll(selector)].some(element => {
      const box = element.getBoundingClientRect()
      if (box.width < width || box.height < height || box.top > innerHeight || box.bottom < 0) return false
      return mentions(element.textContent.slice(0, ELEMENT_TEXT_LENGTH), keywords)
    }),
  )
