import type { Session } from '../engine/protocol'
import { certificateFailureIn } from '../load-failure'
import {
  type ApplicationEvents,
  type AppWindow,
  PAGE_ORIGIN,
  type WindowOptions,
  type WindowRegistry,
} from '../types'
import type { ViewEngine } from '../view-engine'
import { answerFileInputs, type ChooseFiles } from './file-inputs'
import messageDialogScript from './message-dialog.ts?page-script'
import type { OwnPage, PageContent } from './page'
import type { PageHost } from './private-channel'
import type { StartPage } from './start-page'
import { EngineWindow, type RequestHandler } from './window'
import type { WindowEngine } from './window-engine'

interface WindowsDependencies {
  engine: WindowEngine
  onRequest: RequestHandler
  views(): ViewEngine
  /** Returns the user agent to send, or undefined for the engine's default. */
  userAgent(): string | undefined
  onCertificateError(e: ApplicationEvents['certificateError']): void
  onFileDropped(e: ApplicationEvents['fileDropped']): void
  openFiles(parent: AppWindow, options: Parameters<ChooseFiles>[0]): ReturnType<ChooseFiles>
  startPage: StartPage
  onAllClosed(): void
}

/** The application's open windows. */
export class Windows implements WindowRegistry {
  readonly #open = new Map<AppWindow, EngineWindow>()
  readonly #dependencies: WindowsDependencies

  constructor(dependencies: WindowsDependencies) {
    this.#dependencies = dependencies
  }

  async open(options: WindowOptions): Promise<AppWindow> {
    const { url, content } = this.#contentOf(options)
    const window = await EngineWindow.open(
      this.#dependencies.engine,
      options,
      url,
      content,
      this.#dependencies.onRequest,
      ({ page }) => this.#equip(page),
    )
    const shown =
      options.content.kind === 'address'
        ? this.#dependencies.views().addressWindow(window, window.page)
        : window
    this.#open.set(shown, window)
    window.on('fileDropped', this.#dependencies.onFileDropped)
    if (window.hasBridge) {
      window.on('backgroundChanged', ({ color }) => this.#dependencies.startPage.rememberBackground(color))
      answerFileInputs(window.page, options => this.#dependencies.openFiles(shown, options)).catch(() => {})
    }
    const forget = () => {
      this.#open.delete(shown)
      // Deferred, so that the window's own listeners run first.
      setImmediate(() => this.#open.size || this.#dependencies.onAllClosed())
    }
    if (window.isDestroyed) forget()
    else window.on('closed', forget)
    return shown
  }

  all = () => [...this.#open.keys()].filter(window => !window.isDestroyed)

  focused = () => this.all().find(window => window.isFocused)

  pageOf(window: AppWindow): OwnPage {
    const page = this.#open.get(window)?.page
    if (!page) throw new Error('The window is closed')
    return page
  }

  windowOf(page: PageHost): AppWindow {
    for (const [shown, window] of this.#open) if (window.page === page) return shown
    throw new Error('The window is closed')
  }

  /** Asks each window to close. Returns false if one stays open. */
  closeAll(): boolean {
    return [...this.#open.values()].every(window => window.close())
  }

  #contentOf({ content, title }: WindowOptions): { url: string; content: PageContent } {
    if (content.kind === 'application') return { url: content.devUrl ?? PAGE_ORIGIN + content.path, content }
    const html = content.kind === 'page' ? content.html : this.#dependencies.views().addressPage(content.url)
    const body = title ? withTitle(html, title) : html
    const serve = async (path: string) =>
      path === '/window' ? { body, type: 'text/html; charset=utf-8' } : undefined
    return { url: `${PAGE_ORIGIN}/window`, content: { serve } }
  }

  async #equip(page: OwnPage) {
    page.session.on('Log.entryAdded', ({ entry }) => {
      const error = certificateFailureIn(entry.text)
      if (error) this.#dependencies.onCertificateError({ url: entry.url ?? '', error })
    })
    const userAgent = this.#dependencies.userAgent()
    const host: PageHost = page
    await Promise.all([
      keepBackgroundUntilLoaded(page.session, this.#dependencies.startPage.background),
      host.addScript(messageDialogScript),
      this.#dependencies.views().equip(page),
      userAgent && page.session.send('Emulation.setUserAgentOverride', { userAgent }),
    ])
  }
}

/** Puts the title first, because the window shows its raw address until it knows one. */
function withTitle(html: string, title: string) {
  if (/<title>/i.test(html)) return html
  const escaped = title.replace(/[&<]/g, character => `&#${character.charCodeAt(0)};`)
  return html.replace(/^(<!doctype html>)?/i, doctype => `${doctype}<title>${escaped}</title>`)
}

/** Otherwise the window turns white between the start page and the first paint of the real page. */
async function keepBackgroundUntilLoaded(session: Session, background: string) {
  const [r, g, b] = background.match(/\d+/g)?.map(Number) ?? []
  if (b === undefined) return
  const stop = session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.url.startsWith('data:')) return
    stop()
    const stopWaiting = session.on('Page.loadEventFired', () => {
      stopWaiting()
      session.send('Emulation.setDefaultBackgroundColorOverride', {}).catch(() => {})
    })
  })
  await session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } })
}
