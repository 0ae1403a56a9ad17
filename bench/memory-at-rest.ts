import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { Desktop } from '../e2e/support/desktop'
import { openBareBrowser } from './support/bare-browser'
import { report } from './support/report'

const REST_MS = 8000

/** Measures the memory of all application processes on the first screen, a few seconds after start-up. */
export default async function memoryAtRest() {
  const desktop = new Desktop()
  await desktop.start()
  const application = await desktop.open()
  await delay(REST_MS)
  const whole = megabytesBelow(application.process.pid!)
  application.process.kill()
  await application.exited

  const { child, browser } = await openBareBrowser(
    'data:text/html,',
    join(desktop.folder, 'bare'),
    desktop.display,
  )
  await delay(REST_MS)
  const bare = megabytesBelow(child.pid!)
  await Promise.all([new Promise(done => child.on('exit', done)), browser.close()])
  await desktop.stop()
  report('the application at rest', `${whole.total} MB (${whole.parts.join(', ')})`)
  report('a bare browser window with an empty page', `${bare.total} MB`)
}

/** Sums the memory of a process tree. Shared memory is divided among the processes that use it. */
function megabytesBelow(root: number) {
  const processes = readdirSync('/proc')
    .filter(name => /^\d+$/.test(name))
    .flatMap(id => {
      try {
        const parent = Number(
          readFileSync(`/proc/${id}/stat`, 'utf8')
            .replace(/^.*\) \S /s, '')
            .split(' ')[0],
        )
        const kilobytes = Number(
          readFileSync(`/proc/${id}/smaps_rollup`, 'utf8').match(/^Pss:\s+(\d+)/m)?.[1],
        )
        return [{ id: Number(id), parent, megabytes: kilobytes / 1000 }]
      } catch {
        return [] // The process has exited in the meantime.
      }
    })
  const sum = (id: number): number =>
    processes
      .filter(({ parent }) => parent === id)
      .reduce((total, child) => total + sum(child.id), processes.find(p => p.id === id)?.megabytes ?? 0)
  const own = processes.find(({ id }) => id === root)!.megabytes
  const children = processes.filter(({ parent }) => parent === root).map(({ id }) => sum(id))
  return {
    total: Math.round(sum(root)),
    parts: [own, ...children].map(megabytes => Math.round(megabytes)),
  }
}
