import { setTimeout as delay } from 'node:timers/promises'
import type { Session } from '../engine/protocol'
import clipboardPage from './clipboard-page.ts?page-script'
import type { ClipboardContent } from './messages'
import { openOwnPage } from './own-page'
import type { RunningEngine } from './page-engine'

const origin = 'https://clipboard.velmora.localhost'
const retryMs = 500

/** The view engine's clipboard, which is separate from the user's. */
export class PageClipboard {
  #page: Promise<Session> | undefined
  readonly #onCopied: (content: ClipboardContent) => void

  constructor(onCopied: (content: ClipboardContent) => void) {
    this.#onCopied = onCopied
  }

  start(engine: RunningEngine) {
    this.#page = this.#open(engine)
    this.#page.then(
      page => this.#listen(page),
      () => {}, // The engine has exited. `write` reports this to its caller.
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
        if (Object.keys(content).length) this.#onCopied(content)
      } catch {
        // The engine has exited, or the copied content has an unreadable type.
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
