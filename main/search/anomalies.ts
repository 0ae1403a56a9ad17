import { AppError } from '../../common/app-error'
import type { AnomalyKind, WorkflowDefinition } from '../../common/schemas/workflows'
import type { BlockingCategory } from './blocking-failures'
import type { SearchBrowser } from './search-browser'
import type { RunState } from './workflows/run-state'
import { waitsForAnswer } from './workflows/step-limits'

/** The conditions that can block a page. The texts tell the agent what to do. */
export const ANOMALIES = {
  login_page: {
    category: 'login_required',
    text: '页面跳转到了登录页面，登录态可能已过期。请调用 browser_takeover 让用户重新登录后，再从失败步骤恢复执行',
  },
  login_iframe: {
    category: 'login_required',
    text: '检测到登录弹窗（iframe），登录态可能已过期或匿名使用次数已耗尽。请调用 browser_takeover 让用户完成登录后，再从失败步骤恢复执行',
  },
  login_overlay: {
    category: 'login_required',
    text: '检测到登录弹窗（页面覆盖层），登录态可能已过期或匿名使用次数已耗尽。请调用 browser_takeover 让用户完成登录后，再从失败步骤恢复执行',
  },
  captcha: {
    category: 'captcha',
    text: '检测到验证码/人机验证页面，需要用户手动完成验证。请调用 browser_takeover 让用户完成验证后，再从失败步骤恢复执行',
  },
  rate_limit: {
    category: 'rate_limit',
    text: '检测到平台限流或额度耗尽（如服务排队拥堵、提问次数超限等），当前无法继续请求',
  },
  account_banned: {
    category: 'account_banned',
    text: '检测到账号已被平台封禁或禁言（违反使用规范/受限）。请前往右侧「浏览器」切换正常账号后再试',
  },
} as const satisfies Record<AnomalyKind, { category: BlockingCategory; text: string }>

export const isAnomalyKind = (value: unknown): value is AnomalyKind =>
  typeof value === 'string' && Object.hasOwn(ANOMALIES, value)

export const formatAnomalyError = (kind: unknown) =>
  isAnomalyKind(kind) ? ANOMALIES[kind].text : '页面处于未知异常状态'

/** Creates an error that carries the anomaly's kind, which is used to classify it. */
export const anomalyError = (kind: AnomalyKind) =>
  new AppError('validation', formatAnomalyError(kind), { anomaly: kind })

/** Returns the anomaly that blocks the page, if any. A page that cannot be inspected counts as having none. */
export async function detectPageAnomaly(
  browser: Pick<SearchBrowser, 'runScript'>,
  { workflow, question }: Pick<RunState, 'workflow' | 'question'>,
): Promise<AnomalyKind | null> {
  const { anomalyConfig } = workflow
  const answerSelectors = answerSelectorsOf(workflow)
  try {
    return await browser.runScript('page-anomaly', { anomalyConfig, question, answerSelectors })
  } catch {
    return null
  }
}

/** Returns what the workflow reads as the answer and its sources. */
export const answerSelectorsOf = ({ steps }: WorkflowDefinition) =>
  steps.flatMap(step => {
    const { selector, value } = step.params ?? {}
    if (step.type === 'extract') return [selector ?? []].flat() as string[]
    return waitsForAnswer(step) && value ? [value as string] : []
  })
