import { join } from 'node:path'
import puppeteer from 'puppeteer-core'
import type { Rollup } from 'vite'
import { buildPage } from '../../../e2e/support/build-page'
import { findBrowser } from '../../../runtime/engine/find-browser.mjs'
import { uiConfig } from '../../../scripts/build.mjs'

const ORIGIN = 'http://editor.test/'

/** Opens the document editor on a page of its own. */
export async function openEditorPage() {
  const input = join(import.meta.dirname, 'testing-editor.tsx')
  const files = await buildPage({ ...uiConfig, build: { ...uiConfig.build, rollupOptions: { input } } })
  const contentOf = (file: Rollup.OutputAsset | Rollup.OutputChunk) =>
    file.type === 'chunk' ? file.code : file.source
  const start = files.find(file => file.type === 'chunk' && file.isEntry)!.fileName
  const styles = files.filter(({ fileName }) => fileName.endsWith('.css')).map(({ fileName }) => fileName)
  const html = `<!doctype html><html class="light">${styles.map(name => `<link rel="stylesheet" href="/${name}">`).join('')}
    <body><div id="root"></div><script type="module" src="/${start}"></script>`

  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    args: ['--no-sandbox'],
    defaultViewport: { width: 900, height: 800 },
  })
  const page = await browser.newPage()
  await page.setRequestInterception(true)
  page.on('request', request => {
    const name = request.url().slice(ORIGIN.length)
    const file = files.find(({ fileName }) => fileName === name)
    if (!request.url().startsWith(ORIGIN)) return request.continue()
    if (!name) return request.respond({ contentType: 'text/html', body: html })
    if (!file) return request.respond({ status: 404 })
    const type = name.endsWith('.js') ? 'text/javascript' : name.endsWith('.css') ? 'text/css' : 'font/woff2'
    return request.respond({ contentType: type, body: Buffer.from(contentOf(file)) })
  })
  await page.goto(ORIGIN)
  return { page, stop: () => browser.close() }
}
