/*
 * Runs a bundled script in a headless browser page and reports the two redraw counts that it
 * leaves in `redraws`, one for the store and one for a React context.
 */
import puppeteer from 'puppeteer-core'
import { findBrowser } from '../runtime/engine/find-browser.mjs'
import { report } from './support/report'
import readers from './support/store-readers.tsx?page-script'

/** Counts the components that re-render when one field of the workspace store changes. */
export default async function storeRedraws() {
  const browser = await puppeteer.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  const page = await browser.newPage()
  // A page has no `process`, so it must be defined before the bundled script, which may read
  // `NODE_ENV` as it loads.
  await page.evaluate(`globalThis.process = { env: { NODE_ENV: 'development' } }; ${readers}`)
  const { fields, store, context } = (await page.evaluate('redraws')) as Record<string, number>
  await browser.close()
  report(`one of ${fields} fields changes, each read by one component; drawn again`, `${store}`)
  report('the same in one React context', `${context}`)
}
