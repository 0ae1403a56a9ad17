import type { Session } from '../engine/protocol'
import type { PageReport } from './messages'
import companion from './page-companion.ts?page-script'

const worldName = 'velmora'

/** Keeps a companion script beside every document of a page and hands on what it reports. */
export class PageReports {
  #contextId = 0
  #hasFocus = false

  constructor(
    private readonly session: Session,
    private readonly mainFrameId: string,
    private readonly onReport: (report: PageReport) => void,
  ) {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === mainFrameId) void this.#follow().catch(() => {})
    })
  }

  setFocus(hasFocus: boolean) {
    this.#hasFocus = hasFocus
    this.#call(`setFocus(${hasFocus})`).catch(() => {})
  }

  choose(index: number) {
    this.#call(`choose(${index})`).catch(() => {})
  }

  /** Ends by itself with the document. */
  async #follow() {
    const { executionContextId } = await this.session.send('Page.createIsolatedWorld', {
      frameId: this.mainFrameId,
      worldName,
    })
    this.#contextId = executionContextId
    await this.session.send('Runtime.evaluate', { contextId: executionContextId, expression: companion })
    await this.#call(`setFocus(${this.#hasFocus})`)
    while (this.#contextId === executionContextId) this.onReport(await this.#call('nextReport()'))
  }

  async #call(expression: string): Promise<any> {
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      contextId: this.#contextId,
      expression: `pageScript.${expression}`,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }
}
