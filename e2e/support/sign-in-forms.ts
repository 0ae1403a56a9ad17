import { setTimeout as delay } from 'node:timers/promises'
import { type Page, TimeoutError } from 'puppeteer-core'
import type { WebViewElement } from '../../common/web-view-element'

/** Waits for the application's window with the given title. */
export async function findWindow(mainPage: Page, title: string) {
  for (const end = Date.now() + 30_000; Date.now() < end; await delay(100))
    for (const page of await mainPage.browser().pages())
      if ((await page.title().catch(() => '')) === title) return page
  throw new Error(`No window has the title "${title}"`)
}

/**
 * Types an account's name and password into the form that the window's web view shows, and waits until the form is
 * gone. Every form gets the same account.
 */
export async function submitCredentials(window: Page) {
  const view = await window.evaluateHandle(() => document.querySelector<WebViewElement>('web-view')!)
  const form = await view.evaluate(view => ({ url: view.getURL(), title: view.getTitle() }))
  // A page loses the keys that arrive before its first frame, and nothing tells when that has been drawn. Names are
  // trimmed, so blanks go first; if they were not enough, they are typed more slowly into a fresh form.
  for (const keyDelay of [30, 150, 500]) {
    await view.evaluate(view => view.focus())
    await window.keyboard.type(' '.repeat(30), { delay: keyDelay })
    await window.keyboard.type('xiaohe')
    await window.keyboard.press('Tab')
    await window.keyboard.type('correct horse')
    try {
      await window.keyboard.press('Enter')
      const options = { polling: 100, timeout: 15_000 }
      await window.waitForFunction((view, title) => view.getTitle() !== title, options, view, form.title)
      return
    } catch (error) {
      // Any other error means that the window has closed, as a login window does after a success.
      if (!(error instanceof TimeoutError)) return
    }
    await view.evaluate((view, url) => view.loadURL(url), form.url)
  }
  throw new Error(`The form "${form.title}" did not accept the account`)
}
