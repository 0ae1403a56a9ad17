import { writeFileSync } from 'node:fs'
import type { Page } from 'puppeteer-core'
import { findWindow, submitCredentials } from './sign-in-forms'

/** The practice content platform's card in the publish dialog. */
export const CARD = '[data-platform=practice-content]'

/** Presses "前往登录", signs up in the login window, and waits until the card shows the account and the window is gone. */
export async function signUpOnPracticePlatform(page: Page) {
  await page.locator(`${CARD} ::-p-text(前往登录)`).click()
  const login = await findWindow(page, '注册 - 练习内容平台')
  const closed = new Promise(resolve => login.once('close', resolve))
  await submitCredentials(login)
  await page.waitForSelector(`${CARD} ::-p-aria([name="发布"][role="button"])`)
  await closed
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
