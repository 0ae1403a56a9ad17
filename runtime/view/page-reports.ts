import { setTimeout as delay } from 'node:timers/promises'
import type { Session } from '../engine/protocol'
import type { Box, PageReport, Point } from './messages'
import companion from './page-companion.ts?page-script'

const worldName = 'velmora'
const frameLimitMs = 1000

/** The companion script of one document. */
interface Companion {
  session: Session
  frameId: string
  contextId: number
}

interface PageReportsDependencies {
  mainFrameId: string
  mainSession: Session
  /** Where the user last pressed a mouse button in the view. */
  lastPress(): Point
  /** The user pressed a button in a frame of another process, which covers this part of the view. */
  onPressInFrame(box: Box): void
  onReport(report: PageReport): void
}

/** Runs the companion script in every document of a page, frames included, and passes on its reports. */
export class PageReports {
  readonly #dependencies: PageReportsDependencies
  readonly #companions = new Set<Companion>()
  /** The document whose control opened a picker last. */
  #picking: Companion | undefined
  #hasFocus = false

  constructor(dependencies: PageReportsDependencies) {
    this.#dependencies = dependencies
  }

  /** Must be called for each session before it loads a document. */
  prepare(session: Session) {
    session.on('Page.frameNavigated', ({ frame }) => void this.#follow(session, frame.id).catch(() => {}))
    return session.send('Page.addScriptToEvaluateOnNewDocument', { source: companion, worldName })
  }

  setFocus(hasFocus: boolean) {
    this.#hasFocus = hasFocus
    for (const companion of this.#companions) call(companion, `setFocus(${hasFocus})`).catch(() => {})
  }

  pick(value: string) {
    if (this.#picking) call(this.#picking, `pick(${JSON.stringify(value)})`).catch(() => {})
  }

  async evaluateInFrames<Result>(expression: string): Promise<Result[]> {
    const frames = [...this.#companions].filter(({ frameId }) => frameId !== this.#dependencies.mainFrameId)
    const replies = frames.map(frame =>
      Promise.race([evaluate(frame, expression), delay(frameLimitMs, undefined, { ref: false })]).catch(
        () => {},
      ),
    )
    return (await Promise.all(replies)).filter(reply => reply !== undefined)
  }

  /** Rejects when the document is gone. */
  async #follow(session: Session, frameId: string) {
    const { mainFrameId, mainSession, lastPress, onPressInFrame, onReport } = this.#dependencies
    const world = await session.send('Page.createIsolatedWorld', { frameId, worldName })
    const companion = { session, frameId, contextId: world.executionContextId }
    // A frame cannot see where it lies in the view, but a click is known in both coordinate systems.
    let origin: Point = { x: 0, y: 0 }
    this.#companions.add(companion)
    try {
      await call(companion, `setFocus(${this.#hasFocus})`)
      while (true) {
        const { press, picker, ...report }: PageReport = await call(companion, 'nextReport()')
        const isMain = frameId === mainFrameId
        if (press && !isMain) origin = { x: lastPress().x - press.x, y: lastPress().y - press.y }
        if (press && session !== mainSession) onPressInFrame({ ...press, ...origin })
        if (picker) {
          this.#picking = companion
          picker.box.x += origin.x
          picker.box.y += origin.y
        }
        const { cursor, hasNewCookies, refusedDialog } = report
        onReport({
          ...(isMain ? report : { cursor, hasNewCookies, refusedDialog }),
          picker: companion === this.#picking ? picker : undefined,
        })
      }
    } finally {
      this.#companions.delete(companion)
      if (companion === this.#picking) onReport({ picker: null })
    }
  }
}

const call = (companion: Companion, expression: string) => evaluate(companion, `pageScript.${expression}`)

async function evaluate({ session, contextId }: Companion, expression: string): Promise<any> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    contextId,
    expression,
    awaitPromise: true,
    returnByValue: true,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result.value
}
