import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'vite'
import { Desktop } from '../e2e/support/desktop'
import { nodeProcess } from '../scripts/build.mjs'
import { assembleRelease } from '../scripts/pack-release.mjs'
import { newWorker, TESTING_WORKER } from './support/agent-workers'
import { report } from './support/report'

const CHUNKS = 20_000

/** Prints the longest stall of the event loop since the previous signal. */
const stallMonitor = `
  const delays = require('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  process.on('SIGUSR2', () => {
    process.stdout.write('longest stall ' + Math.round(delays.max / 1e6) + '\\n')
    delays.reset()
  })`

/** A worker floods one stream of the window. Needs a built application. */
export default async function agentChunks() {
  const desktop = new Desktop()
  const installed = join(desktop.folder, 'installed')
  await assembleRelease(installed, '1.0.0')
  await build(nodeProcess(TESTING_WORKER, join(installed, 'out/worker'), 'start.js'))
  const monitor = join(desktop.folder, 'monitor.cjs')
  writeFileSync(monitor, stallMonitor)
  desktop.command = [process.execPath, '--require', monitor, join(installed, 'out/main/start.js')]
  await desktop.start()
  const { page, process: main, output, exited } = await desktop.open()
  const brandId = await page.evaluate(async () => (await electronAPI.brands.create({ name: 'A' })).data!.id)
  const stream = { ...newWorker(), brandId, streamId: 'stream' }
  await page.evaluate(stream => electronAgentTransport.openStream(stream), stream)

  const stallsAfter = async (ms: number) => {
    await sleep(ms)
    main.kill('SIGUSR2')
    await sleep(200)
    return [...output().matchAll(/longest stall (\d+)/g)].at(-1)![1]
  }
  await stallsAfter(8000) // The application starts its background work meanwhile.
  const atRest = await stallsAfter(2000)
  const milliseconds = await page.evaluate(
    (stream, count) =>
      new Promise<number>(resolve => {
        const start = performance.now()
        let received = 0
        electronAgentTransport.onStreamChunk(() => ++received === count && resolve(performance.now() - start))
        const params = { ...stream, count, data: 'x'.repeat(200) }
        void electronAgentTransport.request({ ...stream, type: 'flood', params })
      }),
    stream,
    CHUNKS,
  )
  report(`${CHUNKS} chunks of 200 bytes`, `${Math.round(CHUNKS / (milliseconds / 1000))}/s`)
  report('longest stall of the main process', `${await stallsAfter(0)} ms; at rest: ${atRest} ms`)
  main.kill()
  await exited
  await desktop.stop()
}
