import { expect, test } from 'vitest'
import { fitTables } from '../../runtime/print'
import { openTestPage } from '../browser-scripts/_testing'
import { markdownToHtml } from './markdown-to-html'
import { renderExportHtml } from './print-page'

const { page } = await openTestPage()

test('prices stay on one line beside long texts and words, and a tall picture fits on the page', async () => {
  const row = (text: string) => `|型号|价格|会员价|说明|\n|-|-|-|-|\n|L3|¥12,309.00|¥3,299.00|${text}|\n\n`
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="3000"/>'
  const picture = `![](data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')})`
  const markdown = row('适合客厅和书房。'.repeat(20)) + row('x'.repeat(200)) + picture
  // The text area of an A4 page in CSS pixels.
  await page.setViewport({ width: 643, height: 971 })
  await page.setContent(renderExportHtml(markdownToHtml(markdown, ''), ''))
  const layout = await page.evaluate(() => ({
    lines: [...document.querySelectorAll('td')].map(cell => {
      const text = document.createRange()
      text.selectNodeContents(cell)
      return text.getClientRects().length
    }),
    width: document.documentElement.scrollWidth,
    pictureHeight: document.images[0].height,
  }))
  expect(layout.lines.filter((_, i) => i % 4 < 3)).toEqual(Array(6).fill(1))
  expect(layout.width).toBe(643)
  expect(layout.pictureHeight).toBeLessThan(971)
  expect(layout.pictureHeight).toBeGreaterThan(900)
})

test('a table with many columns gets as small as the page needs, and folded text is shown', async () => {
  const months = `|${'¥12,309.00|'.repeat(13)}\n|${'-|'.repeat(13)}\n\n`
  await page.setContent(renderExportHtml(markdownToHtml(`${months}<details>甲</details>`, ''), ''))
  await page.evaluate(fitTables)
  const layout = await page.evaluate(() => ({
    width: document.documentElement.scrollWidth,
    tableWidth: document.querySelector('table')!.getBoundingClientRect().width,
    isOpen: document.querySelector('details')!.open,
  }))
  expect(layout.width).toBe(643)
  expect(layout.tableWidth).toBeGreaterThan(620)
  expect(layout.isOpen).toBe(true)
})
