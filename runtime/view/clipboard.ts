import { setTimeout as delay } from 'node:timers/promises'
import type { Session } from '../engine/protocol'
import clipboardPage from './clipboard-page.ts?page-script'
import type { ClipboardContent } from './messages'
import { openOwnPage } from './own-page'
import type { RunningEngine } from './page-engine'

const origin = 'https://clipboard.velmora.localhost'
const retryMs = 500

/** The clipboard of the engine for foreign pages, which is not the user's. Only a page can reach it. */
export class PageClipboard {
  #page: Promise<Session> | undefined

  constructor(private readonly onCopied: (content: ClipboardContent) => void) {}

  start(engine: RunningEngine) {
    this.#page = this.#open(engine)
    this.#page.then(
      page => this.#listen(page),
      () => {}, // The engine has ended; `write` tells whoever wants to paste.
    )
  }

  async write(content: ClipboardContent) {
    await call(await this.#page!, `pageScript.write(${JSON.stringify(content)})`)
  }

  async #open({ connection, ownPage: page }: RunningEngine) {
    const allow = (name: string) =>
      connection.browser.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin })
    await Promise.all([
      page.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      allow('clipboard-read'),
      allow('clipboard-write'),
      openOwnPage(page, `${origin}/`, `<script>${clipboardPage}</script>`),
    ])
    return page
  }

  async #listen(page: Session) {
    while (!page.isDetached)
      try {
        const content: ClipboardContent = await call(page, 'pageScript.nextCopy()')
        if (Object.keys(content).length) this.onCopied(content)
      } catch {
        // The engine ended, or what was copied is of no kind that can be read.
        await delay(retryMs)
      }
  }
}

async function call(page: Session, expression: string): Promise<any> {
  const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result.value
}
