import { log } from '../../base/log'
import type { SearchBrowser } from '../search-browser'

/** What the page must show after a step. */
export interface PostCondition {
  /** One matching selector is enough. */
  verifySelector?: string | readonly string[]
  verifyTextContains?: string
  /** With "any", either the selector or the text is enough. */
  verifyMode?: string
  verifyTimeout?: number
  timeoutMs?: number
}

const DEFAULT_TIMEOUT_MS = 5000

export const hasPostCondition = ({ verifySelector, verifyTextContains }: PostCondition) =>
  Boolean(verifySelector || verifyTextContains)

/** Returns whether the page met the step's post-condition in time. */
export async function verifyStepPostCondition(
  browser: Pick<SearchBrowser, 'agentWait'>,
  condition: PostCondition,
  timeout = condition.timeoutMs ?? condition.verifyTimeout ?? DEFAULT_TIMEOUT_MS,
): Promise<boolean> {
  const { verifyTextContains: text, verifyMode } = condition
  const selector = selectorText(condition)
  const isMet = async (kind: 'selector' | 'text', value: string) => {
    try {
      return (await browser.agentWait(kind, value, timeout)).success
    } catch (error) {
      log.debug(`[verifyStepPostCondition] Waiting for ${kind} failed:`, error)
      return false
    }
  }
  if (!selector && !text) return false
  if (verifyMode === 'any' && selector && text)
    return (await Promise.all([isMet('selector', selector), isMet('text', text)])).includes(true)
  return (!selector || (await isMet('selector', selector))) && (!text || (await isMet('text', text)))
}

export const selectorText = ({ verifySelector }: PostCondition) => [verifySelector ?? []].flat().join(', ')
