/*
 * Opens the built page in a real browser without the application around it. The browser and the
 * built files are shared, while each opened window gets its own context, handlers and log.
 * Requests for the page's origin are answered from memory. Calls from the page go through
 * `invokeMain` to the test's handlers, and events go back through `receiveEvent`. All of this has
 * to be in place before the page is loaded, which is therefore the last step.
 */
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import type { Rollup } from 'vite'
import bridge from '../../bridge/index.ts?page-script'
import { bridgeScript } from '../../common/ipc/bridge-script'
import type { WindowEvents } from '../../common/ipc/events'
import type { Handlers, RequestTable } from '../../common/ipc/request'
import { requests } from '../../common/ipc/requests'
import type { PageSettings } from '../../common/page-settings'
import { chatSiteUrls } from '../../common/settings'
import { registerRequests } from '../../main/ipc/register'
import { contentPolicy } from '../../main/shell/content-policy'
import { findBrowser } from '../../runtime/engine/find-browser.mjs'
import { type IpcEvent, PAGE_ORIGIN } from '../../runtime/types'
import { buildPage } from './build-page'

type AllHandlers = Handlers<typeof requests, IpcEvent>
/** Handlers that stand in for the main process. A request without a handler is rejected. */
export type WindowHandlers = { [Channel in keyof AllHandlers]?: AllHandlers[Channel] }

export interface WindowPage {
  page: Page
  /** The page's console output, one entry per line. */
  log: string[]
  /**
   * Resolves once the page's listeners have been called, without waiting for promises they return.
   * An event that nobody listens to is lost.
   */
  send<E extends keyof WindowEvents>(event: E, value: WindowEvents[E]): Promise<void>
  close(): Promise<void>
}

/** Serves the built page in a real browser as the window would, with its origin, content policy and bridge. */
export async function startWindowPages() {
  // The leading slash makes a key equal to a URL's path: `index.html` is found as `/index.html`.
  const files = new Map((await buildPage()).map(file => [`/${file.fileName}`, file]))
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    args: ['--no-sandbox', '--lang=en-US'],
    defaultViewport: { width: 1440, height: 900 },
  })
  return {
    // Paths that match `missing` are answered with 404. The default matches only an empty path, so
    // it leaves out nothing.
    open: (
      settings: Partial<PageSettings>,
      handlers: WindowHandlers,
      { missing = /^$/ }: { missing?: RegExp } = {},
    ) => openPage(browser, new Map([...files].filter(([path]) => !missing.test(path))), settings, handlers),
    stop: () => browser.close(),
  }
}

type BuiltFiles = Map<string, Rollup.OutputAsset | Rollup.OutputChunk>

async function openPage(
  browser: Browser,
  files: BuiltFiles,
  settings: Partial<PageSettings>,
  handlers: WindowHandlers,
): Promise<WindowPage> {
  // Each context has its own storage, like a fresh user-data folder.
  const context = await browser.createBrowserContext()
  // Allow the page to reach a service on this computer.
  await context.setPermission(PAGE_ORIGIN, { permission: { name: 'loopback-network' }, state: 'granted' })
  const page = await context.newPage()
  const log: string[] = []
  page.on('console', message => log.push(message.text()))

  const channels = new Map<string, (event: IpcEvent, value: unknown) => unknown>()
  const handled = Object.keys(handlers) as (keyof typeof requests)[]
  // The table is cut down to the channels that have a handler, so `channels` lacks the others and
  // `invokeMain` rejects them.
  registerRequests(
    { handle: (channel, handler) => void channels.set(channel, handler) },
    Object.fromEntries(handled.map(channel => [channel, requests[channel]])) as RequestTable,
    handlers as Handlers<RequestTable, IpcEvent>,
  )
  await page.exposeFunction('invokeMain', async (channel: string, value: unknown) => {
    const handler = channels.get(channel)
    if (!handler) throw new Error(`No handler for ${channel}`)
    return handler({} as IpcEvent, value)
  })
  // The script reads `invokeMain` as it runs, so that function is exposed first. `filter` makes a
  // new array, so a listener may remove itself during an event without another being skipped. The
  // given settings come last and replace the defaults.
  await page.evaluateOnNewDocument(
    `{
      const listeners = []
      globalThis.receiveEvent = (event, value) =>
        listeners.filter(([name]) => name === event).forEach(([, listener]) => listener(value))
      globalThis.runtimeHost = {
        invoke: invokeMain,
        on(event, listener) {
          const entry = [event, listener]
          listeners.push(entry)
          return () => listeners.splice(listeners.indexOf(entry), 1)
        },
        pathOfDroppedFile: async () => '',
      }
    }
    ${bridgeScript(bridge, { serviceUrl: '', version: '1.8.0', isDevelopment: false, platform: 'linux', chatSiteUrls: chatSiteUrls({}), paymentOrigins: [], ...settings })}`,
  )

  // Once interception is on, a request hangs until it is continued or answered, so each path
  // through the listener does one of the two.
  await page.setRequestInterception(true)
  page.on('request', request => {
    const { origin, pathname } = new URL(request.url())
    if (origin !== PAGE_ORIGIN) return request.continue()
    const file = files.get(pathname)
    if (!file) return request.respond({ status: 404 })
    const types = {
      html: 'text/html',
      js: 'text/javascript',
      css: 'text/css',
      svg: 'image/svg+xml',
      png: 'image/png',
    }
    // The last extension decides the type: `/assets/a.js` gives `text/javascript`. Chunks hold
    // their text in `code`, assets hold text or bytes in `source`.
    return request.respond({
      contentType: types[pathname.split('.').pop() as keyof typeof types],
      headers: { 'Content-Security-Policy': contentPolicy(false) },
      body: Buffer.from(file.type === 'chunk' ? file.code : file.source),
    })
  })
  await page.goto(`${PAGE_ORIGIN}/index.html`)

  return {
    page,
    log,
    send: (event, value) =>
      page.evaluate(
        (event, value) =>
          (globalThis as unknown as { receiveEvent(event: string, value: unknown): void }).receiveEvent(
            event,
            value,
          ),
        event,
        value,
      ),
    // Ends this window's page and storage but leaves the browser running for other windows, until
    // `stop`.
    close: () => context.close(),
  }
}
