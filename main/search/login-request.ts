import type { BrowserState } from '../../common/browser-status'
import type { SearchBrowser } from './search-browser'

const UNATTENDED_LIMIT_MS = 120_000
const SIGN_IN_LIMIT_MS = 10 * 60_000

/**
 * Asks the user to sign in on the page and returns whether the page was handed back. The user may be away or may
 * forget to hand it back.
 */
export async function requestLogin(
  browser: Pick<SearchBrowser, 'requestTakeover' | 'on' | 'off'>,
  reason: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const withdrawal = new AbortController()
  const withdraw = () => withdrawal.abort()
  let limit = setTimeout(withdraw, UNATTENDED_LIMIT_MS)
  const onState = (state: BrowserState) => {
    if (state !== 'user_control') return
    browser.off('stateChanged', onState)
    clearTimeout(limit)
    limit = setTimeout(withdraw, SIGN_IN_LIMIT_MS)
  }
  browser.on('stateChanged', onState)
  try {
    const signals = [withdrawal.signal, ...(signal ? [signal] : [])]
    await browser.requestTakeover(reason, { signal: AbortSignal.any(signals) })
    return true
  } catch (error) {
    if (withdrawal.signal.aborted && !signal?.aborted) return false
    throw error
  } finally {
    browser.off('stateChanged', onState)
    clearTimeout(limit)
  }
}
