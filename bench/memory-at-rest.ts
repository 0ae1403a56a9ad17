import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { Desktop } from '../e2e/support/desktop'
import { EDITOR, STOP_BUTTON } from '../e2e/support/open-conversation'
import { openBareBrowser } from './support/bare-browser'
import { report } from './support/report'
import { prepareWorkspace } from './support/workspace'

const REST_MS = 8000
/** An idle JavaScript engine returns the garbage of its last work only after some time. */
const COLLECTION_MS = 32_000

/** Measures the memory of all application processes at rest: on the first screen, and in the workspace with one agent. */
export default async function memoryAtRest() {
  const desktop = new Desktop()
  await desktop.start()
  const signedOut = await desktop.open()
  await delay(REST_MS)
  report('on the first screen', megabytesBelow(signedOut.process.pid!))
  signedOut.process.kill()
  await signedOut.exited

  const model = await prepareWorkspace(desktop, ['你好，我是品牌助手。'])
  const { page, process, exited } = await desktop.open()
  await page.locator(EDITOR).click()
  await page.keyboard.sendCharacter('你好')
  await page.keyboard.press('Enter')
  await page.waitForSelector('::-p-text(我是品牌助手)')
  await page.waitForSelector(STOP_BUTTON, { hidden: true })
  await delay(REST_MS)
  report('in the workspace, 8 s after an agent has replied', megabytesBelow(process.pid!))
  await delay(COLLECTION_MS)
  report('in the workspace with that agent idle, after 40 s', megabytesBelow(process.pid!))
  process.kill()
  await Promise.all([exited, model.stop()])

  const { child, browser } = await openBareBrowser(
    'data:text/html,',
    join(desktop.folder, 'bare'),
    desktop.display,
  )
  await delay(REST_MS)
  report('a bare browser window with an empty page', megabytesBelow(child.pid!))
  await Promise.all([new Promise(done => child.on('exit', done)), browser.close()])
  await desktop.stop()
}

/**
 * Sums the memory of a process tree. Shared memory is divided among the processes that use it, so the figure is too
 * low while another instance of the browser runs.
 */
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
  const parts = new Map([['main', own]])
  for (const { id } of processes.filter(({ parent }) => parent === root))
    parts.set(roleOf(id), (parts.get(roleOf(id)) ?? 0) + sum(id))
  const list = Array.from(parts, ([role, megabytes]) => `${role} ${megabytes.toFixed(0)}`)
  return `${sum(root).toFixed(0)} MB (${list.join(', ')})`
}

/** Names a process after its folder in `out/` or the profile of its engine. */
const roleOf = (id: number) =>
  readFileSync(`/proc/${id}/cmdline`, 'utf8').match(/\/(?:out|engines)\/([\w-]+)/)?.[1] ?? 'others'
