import { AppError } from '../../../common/app-error'
import type { SearchBrowser } from '../search-browser'
import { pageErrorText } from './page-error-text'

/**
 * Waits until the element's text stops changing, which means that the platform has finished its answer. Returns false
 * if it is still writing after the longest wait.
 */
export async function waitForContentStable(
  browser: Pick<SearchBrowser, 'waitForAnswer'>,
  selector: string,
  stableSeconds: number,
  maxWaitMs: number,
  earlier?: readonly string[],
): Promise<boolean> {
  try {
    return await browser.waitForAnswer({ selector, earlier, stableMs: stableSeconds * 1000, maxWaitMs })
  } catch (error) {
    const text = pageErrorText(error)
    if (text.includes('Element not found'))
      throw new AppError('not_found', text, { words: 'Element not found' })
    throw error
  }
}
