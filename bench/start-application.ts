/*
 * Launches the application on a database of 33,000 answers over a year and measures the time until
 * its first contentful paint, then times SQLite's integrity check of the same file in the shell
 * for comparison. `millisecondsToWords` does one launch and ends the process before it returns, so
 * launches never overlap.
 */
import { statSync } from 'node:fs'
import { dirname } from 'node:path'
import { Desktop } from '../e2e/support/desktop'
import { withAnswers } from './support/answers'
import { report } from './support/report'
import { millisecondsInShell } from './support/shell'

/** Measures the time from launch until text appears in the window, including the full database check. */
export default async function startApplication() {
  await withAnswers({ answers: 33_000, days: 365, competitors: 4, references: 8 }, async (db, file) => {
    // The application is to open the file by itself. `withAnswers` closes the database again
    // later, which does no harm.
    db.close()
    const desktop = new Desktop(dirname(file))
    await desktop.start()
    await millisecondsToWords(desktop) // The first start also fills the daily indices.
    const milliseconds = await millisecondsToWords(desktop)
    await desktop.stop()

    const size = (statSync(file).size / 1e6).toFixed(0)
    const shell = millisecondsInShell(file, 'PRAGMA integrity_check;')
    report(`start to visible window with a database of ${size} MB`, `${milliseconds.toFixed(0)} ms`)
    report('its check in the sqlite3 shell', `${shell.toFixed(0)} ms`)
  })
}

async function millisecondsToWords(desktop: Desktop) {
  // Wall-clock time, because the paint is converted to it below. `performance.now()` counts from a
  // different origin in each process.
  const start = Date.now()
  const { page, process, exited } = await desktop.open()
  const painted = await page.evaluate(async () => {
    const first = () => performance.getEntriesByName('first-contentful-paint')[0]
    // The pause of 50 ms does not blur the result, since the entry carries the time of the paint
    // itself.
    while (!first()) await new Promise(done => setTimeout(done, 50))
    return performance.timeOrigin + first().startTime
  })
  process.kill()
  await exited
  return painted - start
}
