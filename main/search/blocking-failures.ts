import { AppError } from '../../common/app-error'
import { ANOMALIES, isAnomalyKind } from './anomalies'

/**
 * The failures that a retry cannot fix. The batch then skips the platform and gives its remaining questions this
 * reason.
 */
const skipReasons = {
  account_banned: '检测到该平台账号已被封禁或禁言，已跳过后续执行',
  captcha: '检测到该平台触发人机验证，已跳过后续执行以避免加剧风控',
  rate_limit: '检测到该平台服务限流或额度耗尽，已跳过后续执行',
  login_required: '检测到该平台在问题执行中途登录态失效，已跳过后续执行以免无效重试',
  platform_unavailable: '检测到该平台当前已下线或服务暂不可用，已跳过后续执行',
}
export type BlockingCategory = keyof typeof skipReasons

export function formatCircuitBreakerSkipReason(category: BlockingCategory, triggerQuestion?: string) {
  const trigger =
    category === 'account_banned' && triggerQuestion ? `（首个触发问题: ${triggerQuestion}）` : ''
  return skipReasons[category] + trigger
}

/** Patterns that classify a failure's text, in order of precedence. */
const BLOCKING_PATTERNS = [
  ['account_banned', /账号已被平台封禁|账号已被封禁|已被禁言|违反用户使用规范|account_banned/i],
  ['captcha', /人机验证|验证码|captcha/i],
  ['rate_limit', /检测到平台限流|额度耗尽|rate_limit|提问次数超限|服务排队拥堵/i],
  [
    'login_required',
    /检测到登录弹窗|页面跳转到了登录页面|请重新登录|login_required|login_page|login_iframe|login_overlay/i,
  ],
] as const satisfies [BlockingCategory, RegExp][]

/**
 * Classifies an error by the anomaly it carries, or else by its text. The question is removed from the text first,
 * because it may mention captchas itself.
 */
export function classifyBlockingAnomaly(error: unknown, question?: string): BlockingCategory | null {
  const { anomaly, words } = (error instanceof AppError && error.details) || {}
  if (isAnomalyKind(anomaly)) return ANOMALIES[anomaly].category
  const text = maskQuestionContent(typeof words === 'string' ? words : failureText(error), question)
  return BLOCKING_PATTERNS.find(([, signs]) => signs.test(text))?.[0] ?? null
}

export function failureText(error: unknown): string {
  if (error === null || error === undefined) return ''
  const { message } = error as { message?: unknown }
  return typeof message === 'string' ? message : String(error)
}

/**
 * Creates an error whose message quotes parameters or page content. Only the template's fixed words are used to
 * classify it, since the quoted values may contain anything.
 */
export const quotingError = (words: TemplateStringsArray, ...values: unknown[]) =>
  new AppError('validation', String.raw({ raw: words }, ...values), { words: words.join('') })

/** A shorter question would match many texts by chance. */
const MIN_QUESTION_MASK_LENGTH = 3

/** Removes the question from the text, in both its plain and its JSON-escaped form. */
export function maskQuestionContent(text: string, question = ''): string {
  const variants = new Set([JSON.stringify(question).slice(1, -1), question])
  return [...variants]
    .filter(({ length }) => length >= MIN_QUESTION_MASK_LENGTH)
    .sort((a, b) => b.length - a.length)
    .reduce((masked, variant) => masked.replaceAll(variant, '〈问题〉'), text)
}
