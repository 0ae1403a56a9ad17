export const WAIT_CONDITIONS = ['time', 'load', 'networkidle', 'selector', 'text'] as const
export const MIN_WAIT_MS = 1000
export const MAX_WAIT_MS = 60_000
const DEFAULT_WAIT_MS = 5000

export interface BrowserWait {
  condition: (typeof WAIT_CONDITIONS)[number]
  value?: string
  timeout?: number
}

/** Returns how long a "time" wait sleeps, or how long any other wait lasts at most. */
export function effectiveWaitMs({ condition, value, timeout = DEFAULT_WAIT_MS }: BrowserWait): number {
  const wanted = condition === 'time' && value?.trim() ? Number(value) : timeout
  return Math.min(Math.max(wanted, MIN_WAIT_MS), MAX_WAIT_MS)
}

/** Returns what is wrong with the value for this condition, if anything. */
export function findWaitValueFault({ condition, value }: BrowserWait): string | undefined {
  const mustBe = `当 condition 为 "${condition}" 时，value 必须是`
  if ((condition === 'selector' || condition === 'text') && !value?.trim()) return `${mustBe}非空字符串`
  if (condition === 'time' && value !== undefined && !Number.isFinite(Number(value)))
    return `${mustBe}有效毫秒数字符串`
}
