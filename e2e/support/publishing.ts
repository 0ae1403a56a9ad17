import { writeFileSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import type { WebViewElement } from '../../common/web-view-element'

/** The practice content platform's card in the publish dialog. */
export const CARD = '[data-platform=practice-content]'

/** Presses "前往登录", signs up in the login window, and waits until the card shows the account and the window is gone. */
export async function signUpOnPracticePlatform(page: Page) {
  await page.locator(`${CARD} ::-p-text(前往登录)`).click()
  const login = await findPage(page, '登录 - 练习内容平台')
  const closed = new Promise(resolve => login.once('close', resolve))
  await login.$eval('#content', element => {
    const view = element as WebViewElement
    view.focus()
    view.loadURL(new URL('/signup', view.getURL()).href)
    return new Promise<void>(resolve => view.addEventListener('did-finish-load', () => resolve()))
  })
  await findPage(page, '注册 - 练习内容平台')
  // A page loses the keys that arrive right after it has loaded. Names are trimmed, so blanks can go first.
  await login.keyboard.type(' '.repeat(30), { delay: 50 })
  await login.keyboard.type('xiaohe')
  await login.keyboard.press('Tab')
  await login.keyboard.type('correct horse\n')
  await page.waitForSelector(`${CARD} ::-p-text(xiaohe)`)
  await closed
}

async function findPage(mainPage: Page, title: string) {
  for (const end = Date.now() + 30_000; Date.now() < end; await delay(100))
    for (const page of await mainPage.browser().pages())
      if ((await page.title().catch(() => '')) === title) return page
  throw new Error(`No window has the title "${title}"`)
}

/** Has the page paint a JPG file, with a gradient from the given colour at the top to black at the bottom. */
export async function writeJpeg(page: Page, path: string, width: number, height: number, colour: string) {
  const dataUrl = await page.evaluate(
    (width, height, colour) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      const context = canvas.getContext('2d')!
      const gradient = context.createLinearGradient(0, 0, 0, height)
      gradient.addColorStop(0, colour)
      gradient.addColorStop(1, 'black')
      context.fillStyle = gradient
      context.fillRect(0, 0, width, height)
      return canvas.toDataURL('image/jpeg')
    },
    width,
    height,
    colour,
  )
  writeFileSync(path, Buffer.from(dataUrl.split(',')[1], 'base64'))
  return path
}
