import { setTimeout as delay } from 'node:timers/promises'
import { Desktop } from '../e2e/support/desktop'
import { openDocuments } from '../e2e/support/open-documents'
import { chinesePdf } from '../main/knowledge/import/testing-documents'
import { median } from './support/figures'
import { report } from './support/report'

type Files = Awaited<ReturnType<typeof openDocuments>>

const SURFACE = '.markdown-editor:not([inert]) .ProseMirror'
const SAVED_AFTER_MS = 3000
const SENTENCE = '孩子每天要在书桌前坐一两个小时，灯选得好不好，**晚上**揉眼睛的次数会告诉你。'
const CODE = `## 程序\n\n\`\`\`js\n${'const lamp = "500 lux"\n'.repeat(12)}\`\`\`\n\n`

function markdownOf(bytes: number) {
  const section = (index: number) =>
    `## 第 ${index} 节\n\n${SENTENCE.repeat(3)}${index}\n\n- [照度](https://a.cn/${index})\n- 色温\n\n`
  const count = Math.ceil(bytes / Buffer.byteLength(section(100)))
  return Array.from({ length: count }, (_, index) => section(index)).join('')
}

/** Opens large documents in the application, and types in one. */
export default async function openLargeDocuments() {
  const desktop = new Desktop()
  await desktop.start()
  const files = await openDocuments(desktop)
  try {
    const open = measureOpening.bind(undefined, files)
    await open('small Markdown, with the editor’s code', 'a.md', '> a', `${SURFACE} blockquote`)
    await open('1 MB of Markdown', 'b.md', markdownOf(1_000_000), `${SURFACE} h2`)
    await measureTyping(files, '1 MB')
    await open('200 KB of Markdown', 'c.md', `# a\n\n${markdownOf(200_000)}`, `${SURFACE} h1`)
    await measureTyping(files, '200 KB')
    await open('650 code blocks in 200 KB of Markdown', 'd.md', `${CODE.repeat(650)}\n***`, `${SURFACE} hr`)
    const pages = Array.from({ length: 5000 }, () =>
      Array.from({ length: 50 }, () => SENTENCE + SENTENCE.slice(0, 8)),
    )
    await open('first page of a PDF of 50 MB', 'a.pdf', chinesePdf(pages), '.textLayer span')
    const rows = Array.from({ length: 50_000 }, (_, row) => `${row},台灯,"1,299",${SENTENCE}`)
    await open('CSV of 50,000 rows', 'a.csv', rows.join('\n'), 'td')
  } finally {
    await desktop.stop()
    await files.stop()
  }
}

async function measureOpening(
  files: Files,
  label: string,
  name: string,
  content: string | Buffer,
  selector: string,
) {
  files.write(name, content)
  const start = performance.now()
  await files.open(name)
  await files.page.waitForSelector(selector, { timeout: 120_000 })
  await files.page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))))
  report(label, `${Math.round(performance.now() - start)} ms`)
}

async function measureTyping({ page }: Files, size: string) {
  await page.click(`${SURFACE} > p`)
  const figures = await page.evaluateHandle(() => {
    const figures = { times: [] as number[], stalls: [0] }
    addEventListener(
      'keydown',
      ({ timeStamp }) =>
        requestAnimationFrame(() => setTimeout(() => figures.times.push(performance.now() - timeStamp))),
      true,
    )
    new PerformanceObserver(list => {
      for (const { duration } of list.getEntries()) figures.stalls.push(duration)
    }).observe({ type: 'longtask' })
    return figures
  })
  await page.keyboard.type('a lamp for the desk of a child', { delay: 150 })
  // The document is saved after a pause.
  await delay(SAVED_AFTER_MS)
  const { times, stalls } = await figures.jsonValue()
  const slowest = Math.round(Math.max(...times))
  report(`key press to paint in ${size}`, `${median(times)} ms, slowest ${slowest} ms`)
  report(`longest stall while typing and saving ${size}`, `${Math.round(Math.max(...stalls))} ms`)
}
