import { dirname, join } from 'node:path'
import { Desktop } from '../e2e/support/desktop'
import { PAGE_ORIGIN } from '../runtime/types'
import { startService } from '../service'
import { withAnswers } from './support/answers'
import { median } from './support/figures'
import { report } from './support/report'

const BRANDS = 200
const RUNS = 21

/** Measures the time from the start route to the workspace of the most recently opened brand. */
export default async function openBrand() {
  await withAnswers({ answers: 0, days: 1, competitors: 0, references: 0, channels: 0 }, async (db, file) => {
    db.exec('DELETE FROM brands')
    const insert = db.prepare(
      `INSERT INTO brands (id, name, description, website_urls, created_at, updated_at)
      VALUES (?, ?, ?, '["https://a.cn"]', '2025', '2025')`,
    )
    for (let i = 0; i < BRANDS; i++) insert.run(crypto.randomUUID(), `品牌${i}`, '家用净水器'.repeat(20))
    db.close()

    const dataFolder = join(dirname(file), 'service')
    const service = await startService({ dataFolder, pageOrigins: [PAGE_ORIGIN] })
    const account = await service.signUp('owner')
    const desktop = new Desktop(dirname(file))
    await desktop.start()
    const { page, process, exited } = await desktop.open({ VELMORA_SERVICE_URL: service.url })
    await page.evaluate(
      ({ accountId, access_token: token, refresh_token: refreshToken }) =>
        electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken }),
      account,
    )
    await page.reload()
    await page.waitForSelector('h1 span[title]')

    const { opened, asked } = await page.evaluate(async runs => {
      const brandId = location.hash.split('/')[2]
      const timesOf = async (work: () => Promise<unknown>) => {
        const times = []
        for (let i = 0; i < runs; i++) {
          const start = performance.now()
          await work()
          times.push(performance.now() - start)
        }
        return times
      }
      const changed = () =>
        new Promise<void>(done => {
          const observer = new MutationObserver(() => {
            observer.disconnect()
            done()
          })
          observer.observe(document.body, { childList: true, subtree: true })
        })
      const openBrand = async () => {
        location.hash = '/'
        do await changed()
        while (!location.hash.endsWith(brandId) || !document.querySelector('h1 span[title]'))
      }
      return {
        opened: await timesOf(openBrand),
        asked: await timesOf(async () => {
          await electronAPI.brands.list()
          await electronAPI.workspaceStore.read('accounts/a/workspace-store.json')
          await electronAPI.brands.get(brandId)
        }),
      }
    }, RUNS)
    process.kill()
    await exited
    await desktop.stop()
    await service.stop()

    report(`start route to a brand's workspace, ${BRANDS} brands`, `${median(opened).toFixed(1)} ms`)
    report('the three requests behind it, bare', `${median(asked).toFixed(1)} ms`)
  })
}
