import { writeFileSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'

/** The practice content platform's card in the publish dialog. */
export const CARD = '[data-platform=practice-content]'

/** Presses "前往登录", signs up in the login window, and waits until the card shows the account and the window is gone. */
export async function signUpOnPracticePlatform(page: Page) {
  await page.locator(`${CARD} ::-p-text(前往登录)`).click()
  const login = await findPage(page, '登录 - 练习内容平台')
  const closed = new Promise(resolve => login.once('close', resolve))
  // The foreign page can only be reached with pointer and keyboard: three tabs lead from the name to "注册".
  await login.focus('#content')
  for (const key of ['Tab', 'Tab', 'Tab', 'Enter'] as const) await login.keyboard.press(key)
  await findPage(page, '注册 - 练习内容平台')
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
