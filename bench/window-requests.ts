/*
 * Fills the database with brands and the materials folder with a 20 MiB file, then opens the
 * application and times calls from inside its page. The waits therefore include the way to the
 * main process and back. The figures return together and are reported once the application has
 * quit, next to a plain read of the same file in this process.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Desktop } from '../e2e/support/desktop'
import { getMaterialsDir } from '../main/base/user-data'
import { withAnswers } from './support/answers'
import { fastest } from './support/figures'
import { report } from './support/report'

const CALLS = 1000
const BRANDS = 50
const FILE_BYTES = 20 * 1024 * 1024

/** Measures the page's wait for three replies: a small one, the list of brands, and the content of a large file. */
export default async function windowRequests() {
  await withAnswers({ answers: 0, days: 1, competitors: 0, references: 0, channels: 0 }, async (db, file) => {
    const insert = db.prepare(
      `INSERT INTO brands (id, name, description, website_urls, created_at, updated_at)
      VALUES (?, ?, ?, '["https://a.cn"]', '2025', '2025')`,
    )
    // Adds 49 rows. The 50 in the report counts on one brand being there already.
    for (let i = 1; i < BRANDS; i++) insert.run(crypto.randomUUID(), `品牌${i}`, '家用净水器'.repeat(20))
    db.close()
    const materials = getMaterialsDir(dirname(file))
    // Throws if the folder exists, so the data must come without one.
    mkdirSync(materials)
    const largeFile = join(materials, 'large.pdf')
    writeFileSync(largeFile, Buffer.alloc(FILE_BYTES, 'content of a file'))

    const desktop = new Desktop(dirname(file))
    await desktop.start()
    const { page, process, exited } = await desktop.open()
    const figures = await page.evaluate(async calls => {
      const timesOf = async (call: () => Promise<unknown>, calls: number) => {
        const times = []
        for (let i = 0; i < calls; i++) {
          const start = performance.now()
          await call()
          times.push(performance.now() - start)
        }
        return times.sort((a, b) => a - b)
      }
      // The times are sorted, so with 1000 calls index 950 is a wait that 950 others did not
      // exceed. The number of calls times 0.95 must be whole, or the index finds nothing.
      const usual = async (call: () => Promise<unknown>) => (await timesOf(call, calls))[calls * 0.95]
      // The result is dropped. These calls warm up the path, so that the first figure does not
      // carry the cost of starting.
      await usual(electronAPI.tools.listSystem)
      return {
        nothing: await usual(electronAPI.tools.listSystem),
        brands: await usual(electronAPI.brands.list),
        file: (await timesOf(() => electronAPI.localfiles.readBinary('large.pdf'), 5))[0],
      }
    }, CALLS)
    process.kill()
    await exited
    await desktop.stop()

    const ms = (value: number) => `${value.toFixed(2)} ms`
    report(`brands:list with ${BRANDS} brands, 95 of 100 within`, ms(figures.brands))
    report('a request that answers nothing', ms(figures.nothing))
    report('localfiles:readBinary of 20 MiB', ms(figures.file))
    report('the same file read as base64 here', ms(fastest(() => readFileSync(largeFile, 'base64'))))
  })
}
