import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { newWorker, withAgentHost } from './support/agent-workers'
import { fastest, median } from './support/figures'
import { report } from './support/report'

/** From the first request of a brand to its worker's "ready", and the memory that the idle worker keeps. */
export default async function agentWorkerStart() {
  await withAgentHost('worker/start.ts', async ({ pool }) => {
    const times = []
    let processId: number | undefined
    for (let i = 0; i < 5; i++) {
      const start = performance.now()
      processId = (await pool.getOrCreateWorker(newWorker())).supervisor.processId
      times.push(performance.now() - start)
    }
    await sleep(30_000)
    const kilobytes = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${processId}/smaps_rollup`, 'utf8'))![1]
    report(
      'start to "ready"',
      `${median(times)} ms; idle worker: ${Math.round(Number(kilobytes) / 1024)} MB (PSS)`,
    )
  })
  report(
    'an empty Node.js process',
    `${fastest(() => spawnSync(process.execPath, ['-e', ''])).toFixed(0)} ms`,
  )
}
