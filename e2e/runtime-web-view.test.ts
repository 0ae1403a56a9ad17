import { rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { WebViewElement } from '../common/web-view-element'
import { buildProgram } from './support/build-program'
import { useDesktop } from './support/use-desktop'

const program = await buildProgram('web-view')
const desktop = useDesktop(program)
let application: Awaited<ReturnType<typeof desktop.open>>
let id: number

beforeAll(async () => {
  application = await desktop.open({ LANG: 'C.UTF-8' })
  const { page } = application
  id = await page.evaluate(async () => {
    const view = document.querySelector<WebViewElement>('web-view')!
    while (!view.viewId || !view.getTitle()) await new Promise(done => setTimeout(done, 20))
    await host.invoke('listen', view.viewId)
    return view.viewId
  })
})
afterAll(async () => {
  await application.browser.disconnect()
  application.process.kill()
  await application.exited
  rmSync(dirname(program), { recursive: true })
})

const patient = { timeout: 10_000 }
const inView = (expression: string) =>
  application.page.evaluate((id, expression) => host.invoke('evaluate', [id, expression]), id, expression)
const seenInView = (expression: string) => expect.poll(() => inView(expression), patient)
const events = () => application.output().trim().split('\n')
/** Returns the color that the window shows at a point. */
const colourAt = async (x: number, y: number) => {
  const image = await application.page.screenshot({ clip: { x, y, width: 1, height: 1 }, encoding: 'base64' })
  return application.page.evaluate(async image => {
    const bitmap = await createImageBitmap(new Blob([Uint8Array.fromBase64(image)]))
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(bitmap, 0, 0)
    return [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)].join()
  }, image)
}

test('a page in a window can be shown, clicked, scrolled, typed into in Chinese, copied from and pasted into', async () => {
  const { page } = application
  await page.mouse.click(50, 20)
  await expect.poll(() => colourAt(650, 200), patient).toMatch(/^[0-3],(19[7-9]|20[0-3]),[0-3]$/)

  await page.mouse.click(50, 100)
  desktop.xdotool('type', 'a>b ')
  const keyboard = await page.createCDPSession()
  await keyboard.send('Input.imeSetComposition', { text: 'jing', selectionStart: 4, selectionEnd: 4 })
  await seenInView('field.value').toBe('a>b jing')
  await keyboard.send('Input.insertText', { text: '净水器' })
  // An on-screen keyboard or a remote desktop sends text without a key code.
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', text: 'é' })
  await seenInView('field.value').toBe('a>b 净水器é')

  await page.mouse.click(30, 55, { count: 2 })
  await desktop.press('ctrl+c')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText()), patient).not.toBe('')
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  expect(copied).toBe(await inView('String(getSelection())'))
  // An editor of the application takes over the formatting.
  expect(await page.evaluate(async () => (await navigator.clipboard.read())[0].types)).toContain('text/html')
  await page.mouse.click(300, 95)
  await desktop.press('End', 'ctrl+v')
  await seenInView('field.value').toBe(`a>b 净水器é${copied}`)
  await desktop.press('ctrl+a', 'ctrl+x')
  await seenInView('field.value').toBe('')
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()), patient)
    .toBe(`a>b 净水器é${copied}`)
  await desktop.press('ctrl+z')
  await seenInView('field.value').toBe(`a>b 净水器é${copied}`)

  await page.click('input')
  await page.keyboard.type('beside')
  expect(await page.$eval('input', input => input.value)).toBe('beside')
  // The field that takes the keys lies at the page's caret, which is now outside the view.
  const shift = await page.evaluate(() => {
    const view = document.querySelector<WebViewElement>('web-view')!
    view.style.height = '50px'
    view.focus()
    const { scrollTop } = view
    view.style.height = ''
    return scrollTop
  })
  expect(shift).toBe(0)
  await desktop.press('End')
  await page.keyboard.type('!')
  await seenInView('field.value').toBe(`a>b 净水器é${copied}!`)

  await page.mouse.move(300, 300)
  await page.mouse.wheel({ deltaY: 500 })
  await seenInView('scrollY').toBe(500)
  await inView('scrollTo(0, 0)')
})

test('a view that was hidden is drawn again when only a part of it stays covered', async () => {
  const { page } = application
  const cover = await page.evaluateHandle(() => document.body.appendChild(document.createElement('div')))
  await cover.evaluate(div => (div.style.cssText = 'position: fixed; inset: 0; background: white'))
  await delay(500)
  await inView('document.body.style.background = "rgb(200, 0, 0)"')
  await cover.evaluate(div => (div.style.inset = '0 90% 90% 0'))
  await expect.poll(() => colourAt(650, 200), patient).toMatch(/^(19[7-9]|20[0-3]),[0-3],[0-3]$/)
  await cover.evaluate(div => div.remove())
})

test('a denied pop-up is reported, and the page keeps running, even while its window is minimised', async () => {
  const { page } = application
  await page.mouse.click(50, 140)
  await expect.poll(events, patient).toContainEqual(expect.stringMatching(/^newWindow .*\/pop-up$/))
  await inView('document.body.style.background = "rgb(0, 0, 200)"')
  await expect.poll(() => colourAt(650, 200), patient).toMatch(/^[0-3],[0-3],(19[7-9]|20[0-3])$/)

  desktop.xdotool('getactivewindow', 'windowminimize')
  const before = (await inView('count')) as number
  await expect.poll(() => inView('count'), patient).toBeGreaterThan(before + 5)
})

test('a redirect in a window on an external address can be cancelled; a view ends with its window or element', async () => {
  await application.page.evaluate(() => host.invoke('open address'))
  await expect.poll(events, patient).toContain('willNavigate velmora://auth/callback?code=7 true')
  const countViews = () => application.page.evaluate(() => host.invoke('count views'))
  await expect.poll(countViews, patient).toBe(1)
  await application.page.$eval('web-view', view => view.remove())
  await expect.poll(countViews, patient).toBe(0)
})

declare global {
  var host: import('../runtime/types').BridgeHost
}
