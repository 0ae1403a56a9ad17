/*
 * Times requests from the page of a built test program to its host, one at a time and 30 at once,
 * and then plain protocol commands to a bare browser engine as the lower yardstick. The test
 * program exits before the engine starts, so the two are not measured side by side.
 */
import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { buildProgram } from '../e2e/support/build-program'
import { Desktop } from '../e2e/support/desktop'
import { findBrowser } from '../runtime/engine/find-browser.mjs'
import { launchEngine } from '../runtime/engine/launch'
import { report } from './support/report'

const REQUESTS = 3000

/** Measures one round trip from the page to the main process. */
export default async function requestRoundTrip() {
  const program = await buildProgram('windows')
  const desktop = new Desktop('', program)
  await desktop.start()
  const { page, process, exited } = await desktop.open()
  const milliseconds = (atOnce: number) =>
    page.evaluate(
      async (requests, atOnce) => {
        const host = (globalThis as any).host
        const start = performance.now()
        const work = async () => {
          // The requests are shared among the loops: 30 loops send 100 each. `atOnce` must divide
          // `REQUESTS`, since otherwise each loop rounds its share up and more requests are sent
          // than the figures assume.
          for (let i = 0; i < requests / atOnce; i++) await host.invoke('echo', { text: '家用净水器', i })
        }
        await Promise.all(Array.from({ length: atOnce }, work))
        return performance.now() - start
      },
      REQUESTS,
      atOnce,
    )
  // A warm-up whose time is dropped.
  await milliseconds(1)
  const oneByOne = (await milliseconds(1)) / REQUESTS
  // If the 3000 requests take 600 ms, this gives 5000 per second.
  const perSecond = REQUESTS / ((await milliseconds(30)) / 1000)
  process.kill()
  await exited

  const engine = await launchEngine({
    kind: 'view',
    browser: findBrowser()!,
    profileFolder: join(desktop.folder, 'bare'),
  })
  const { targetInfos } = await engine.connection.browser.send('Target.getTargets')
  const session = await engine.connection.attach(targetInfos.find(({ type }) => type === 'page')!.targetId)
  const bare = async () => {
    const start = performance.now()
    for (let i = 0; i < REQUESTS; i++) await session.send('Runtime.evaluate', { expression: '0' })
    return (performance.now() - start) / REQUESTS
  }
  await bare()
  const protocol = await bare()
  // The engine's profile lies in the desktop's folder, so the engine closes before the desktop
  // stops.
  await engine.close()
  await desktop.stop()
  rmSync(dirname(program), { recursive: true })
  report(
    'a request of the page and its answer',
    `${oneByOne.toFixed(2)} ms; ${perSecond.toFixed(0)}/s, 30 at once`,
  )
  report('a command of the bare protocol and its answer', `${protocol.toFixed(2)} ms`)
}
