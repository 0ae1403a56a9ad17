import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { Desktop } from '../e2e/support/desktop'
import { EDITOR, STOP_BUTTON } from '../e2e/support/open-conversation'
import { openBareBrowser } from './support/bare-browser'
import { describeMemory, measureProcesses } from './support/processes'
import { report } from './support/report'
import { prepareWorkspace } from './support/workspace'

const REST_MS = 8000
/** By then idle processes have ended, and the others have returned the garbage of their last work. */
const CALM_MS = 82_000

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
  await delay(CALM_MS)
  report('in the workspace, 90 s after that', megabytesBelow(process.pid!))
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
 * Sums the memory of a process tree. Shared memory is divided among the processes that use it, so the first figure is
 * too low while another instance of the browser runs. Most of it are the programs' own files, 250 MB for the browser
 * alone, which the system drops when memory runs short. The second figure leaves them out.
 */
function megabytesBelow(root: number) {
  const processes = [measureProcesses(root)]
  const own = describeMemory(processes, 'dataMegabytes')
  return `${describeMemory(processes, 'megabytes')}; without files ${own}`
}
