import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { log } from '../base/log'
import type clickGetCoords from '../browser-scripts/click-get-coords'
import type clickReadiness from '../browser-scripts/click-readiness'
import type clickScroll from '../browser-scripts/click-scroll'
import type contentStable from '../browser-scripts/content-stable'
import type continueAnswer from '../browser-scripts/continue-answer'
import type describeFrame from '../browser-scripts/describe-frame'
import type domProbe from '../browser-scripts/dom-probe'
import type draft from '../browser-scripts/draft'
import type expandBySelector from '../browser-scripts/expand-by-selector'
import type expandByText from '../browser-scripts/expand-by-text'
import type extract from '../browser-scripts/extract'
import type fieldSelection from '../browser-scripts/field-selection'
import type focusElement from '../browser-scripts/focus-element'
import type loginState from '../browser-scripts/login-state'
import type openLogin from '../browser-scripts/open-login'
import type pageAnomaly from '../browser-scripts/page-anomaly'
import type pageComplete from '../browser-scripts/page-complete'
import type pageHtml from '../browser-scripts/page-html'
import type pageOutline from '../browser-scripts/page-outline'
import type references from '../browser-scripts/references'
import type scroll from '../browser-scripts/scroll'
import type snapshot from '../browser-scripts/snapshot'
import type wait from '../browser-scripts/wait'

/** The page scripts that return a value, by file name. */
export interface PageFunctions {
  'click-get-coords': typeof clickGetCoords
  'click-readiness': typeof clickReadiness
  'click-scroll': typeof clickScroll
  'content-stable': typeof contentStable
  'continue-answer': typeof continueAnswer
  'describe-frame': typeof describeFrame
  'dom-probe': typeof domProbe
  draft: typeof draft
  'expand-by-selector': typeof expandBySelector
  'expand-by-text': typeof expandByText
  extract: typeof extract
  'field-selection': typeof fieldSelection
  'focus-element': typeof focusElement
  'login-state': typeof loginState
  'open-login': typeof openLogin
  'page-anomaly': typeof pageAnomaly
  'page-complete': typeof pageComplete
  'page-html': typeof pageHtml
  'page-outline': typeof pageOutline
  references: typeof references
  scroll: typeof scroll
  snapshot: typeof snapshot
  wait: typeof wait
}

/** Loads and caches the built scripts that run in visited pages. */
export class PageScripts {
  readonly #texts = new Map<string, string>()

  /** In the application, the folder is `out/main/browser-scripts`. */
  constructor(private readonly folder: string) {}

  load(name: keyof PageFunctions | 'overlay-inject' | 'overlay-remove'): string {
    const known = this.#texts.get(name)
    if (known !== undefined) return known
    try {
      const text = readFileSync(join(this.folder, `${name}.js`), 'utf8')
      this.#texts.set(name, text)
      return text
    } catch (error) {
      log.error(`Failed to load script ${name}:`, error)
      throw error
    }
  }
}
