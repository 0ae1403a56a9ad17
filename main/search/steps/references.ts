import { AppError } from '../../../common/app-error'
import { log } from '../../base/log'
import type { PageReference, ReferenceFields } from '../../browser-scripts/references'
import type { SearchBrowser } from '../search-browser'
import { pageErrorText } from './page-error-text'

interface ReferenceOptions {
  /** The selectors are tried in order, and the first that yields citations is used. */
  selector: string | readonly string[]
  /** For each selector, the texts of matches that belong to earlier answers. */
  earlier?: Record<string, string[]>
  extractFields?: ReferenceFields
  /** Elements to click once before reading, such as the button that opens the list of sources. */
  expandSelectors?: readonly string[]
  /** The labels of elements to click repeatedly for as long as they are present. */
  expandTexts?: readonly string[]
}

const MAX_PASSES = 10
const AFTER_SELECTORS_MS = 800
const AFTER_TEXTS_MS = 600

/** Opens the list of sources that an answer cites, and reads it. */
export async function extractReferences(
  browser: Pick<SearchBrowser, 'runScript' | 'delay'>,
  { selector, earlier, extractFields, expandSelectors, expandTexts }: ReferenceOptions,
): Promise<PageReference[]> {
  const candidates = [selector].flat()
  if (!candidates.length) throw new Error('extractReferences: selector 为空数组，未提供任何候选选择器')
  if (extractFields?.date?.datePattern && !extractFields.date.dateFormat)
    log.warn('[extractReferences] A datePattern without dateFormat: taken as year, month, day')

  if (expandSelectors?.length) {
    await browser.runScript('expand-by-selector', { selectors: expandSelectors })
    await browser.delay(AFTER_SELECTORS_MS)
  }
  if (expandTexts?.length)
    for (let pass = 0; pass < MAX_PASSES; pass++) {
      if (!(await browser.runScript('expand-by-text', { texts: expandTexts }))) break
      await browser.delay(AFTER_TEXTS_MS)
    }

  const failures: string[] = []
  for (const candidate of candidates)
    try {
      return await browser.runScript('references', {
        selector: candidate,
        earlier: earlier?.[candidate],
        extractFields,
      })
    } catch (error) {
      failures.push(pageErrorText(error))
      log.warn(`[extractReferences] "${candidate}":`, failures.at(-1))
    }
  throw new AppError('internal', describeFailures(candidates, failures), { words: '' })
}

function describeFailures(candidates: readonly string[], failures: readonly string[]) {
  if (candidates.length === 1) return failures[0]
  const reasons = candidates.map((candidate, i) => `"${candidate}": ${failures[i]}`).join(' | ')
  return `extractReferences: 依次尝试 ${candidates.length} 个选择器 (${candidates.join(' → ')}) 均未提取到引用来源。各候选错误: ${reasons}`
}
