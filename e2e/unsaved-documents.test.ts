import { rmSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Desktop } from './support/desktop'
import { openDocuments } from './support/open-documents'

const SURFACE = '.markdown-editor:not([inert]) .ProseMirror'
/** Longer than what the page's storage takes as a draft. */
const LONG_TEXT = `开头\n\n![](data:image/png;base64,${'A'.repeat(6_000_000)})\n`

let desktop: Desktop
let documents: Awaited<ReturnType<typeof openDocuments>>
beforeEach(async () => {
  desktop = new Desktop()
  await desktop.start()
})
afterEach(async () => {
  await documents.stop()
  await desktop.stop()
})

/** With `deleted`, another program deletes this path first, so that no autosave can put the text into the file. */
async function typeInto(name: string, text: string, { deleted = '' } = {}) {
  documents = await openDocuments(desktop)
  const { page, write, open, pathOf } = documents
  write(name, text)
  await open(name)
  await page.waitForSelector(`${SURFACE} > *`)
  if (deleted) rmSync(pathOf(deleted), { recursive: true })
  await page.click(`${SURFACE} > p`)
  await page.keyboard.press('Home')
  await page.keyboard.type('刚写的')
  return documents
}

test.each([
  { way: 'closing the window', close: () => desktop.press('alt+F4') },
  { way: 'ending the process', close: () => documents.process.kill('SIGTERM') },
])('$way saves the last words of a long document first', async ({ close }) => {
  const { exited, read } = await typeInto('a.md', LONG_TEXT)
  await close()
  expect(await exited).toBe(0)
  expect(read('a.md').slice(0, 5)).toBe('刚写的开头')
})

test('a picture that was pasted just before closing is in the document', async () => {
  const { page, exited, read } = await typeInto('a.md', '开头\n')
  await page.$eval(SURFACE, async surface => {
    const canvas = new OffscreenCanvas(6000, 4000)
    canvas.getContext('2d')
    const photo = await canvas.convertToBlob()
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([photo, new Uint8Array(1_000_000)], 'photo.png', { type: photo.type }))
    surface.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await desktop.press('alt+F4')
  expect(await exited).toBe(0)
  expect(read('a.md')).toContain('](data:image/')
})

test('the window stays open until the user has decided about text that cannot be saved', async () => {
  const { page, exited, read } = await typeInto('b.md', '开头\n', { deleted: 'b.md' })
  await desktop.press('alt+F4')
  await page.waitForSelector('[role=dialog]::-p-text(文档尚未保存)')
  await page.locator('[role=dialog] button::-p-text(返回)').click()
  await page.locator('button::-p-text(重新创建文档)').click()
  await expect.poll(() => read('b.md')).toBe('刚写的开头\n')
  await desktop.press('alt+F4')
  expect(await exited).toBe(0)
})

test('leaving a document whose folder another program has deleted creates it again', async () => {
  const { page, read } = await typeInto('d.md', '开头\n', { deleted: '.' })
  await page.locator('[aria-label=返回]').click()
  await page.waitForSelector('::-p-text(「d.md」已在别处被删除或移动)')
  expect(read('d.md')).toBe('刚写的开头\n')
})

test('a page that hangs does not keep the application from quitting', async () => {
  const { page, process, exited } = await typeInto('c.md', '开头\n')
  // The page hangs before it can hear of the end.
  await page.evaluate(() => {
    setTimeout(() => {
      for (;;);
    })
  })
  process.kill('SIGTERM')
  expect(await exited).toBe(0)
})
