/*
 * Queues 500 events in a `TrackingManager`, flushes until a slow local server has received them,
 * then posts the same bodies again with plain `fetch`. The server's list of bodies both tells when
 * the first part is finished and supplies the second.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { log } from '../main/base/log'
import { newProcessState } from '../main/base/process-state'
import { AppSettingsRepo } from '../main/db/app-settings-repo'
import { openTestDatabase } from '../main/db/testing'
import { TrackingManager } from '../main/telemetry/tracking-manager'
import type { Application } from '../runtime/types'
import { report } from './support/report'
import { startTestServer } from './support/test-server'

const EVENTS = 500

/** Measures sending a full queue to an endpoint that takes 100 ms per event, against bare requests five at a time. */
export default async function usageEvents() {
  const folder = await mkdtemp(join(tmpdir(), 'bench-events-'))
  const server = await startTestServer(100)
  // Set before the manager is created. The flush loop below ends only when the events arrive at
  // this server.
  process.env.VELMORA_ANALYTICS_URL = server.url
  log.transports.console.level = false

  const application = { isOnline: () => true, userAgent: '', version: '1.0.0' } as Application
  const db = openTestDatabase()
  const settings = new AppSettingsRepo(() => db)
  const manager = new TrackingManager(application, settings, folder, newProcessState())
  const queuing = performance.now()
  for (let i = 0; i < EVENTS; i++) manager.track('screen_view', { screen: `screen ${i}` })
  const queued = performance.now()
  // Passes repeat until the server has counted 500 bodies, so one pass need not empty the queue.
  while (server.bodies.length < EVENTS) await manager.flushQueue()
  const sent = performance.now()

  // Takes the bodies out and leaves the server's list empty for the second part.
  const bodies = server.bodies.splice(0)
  await Promise.all(
    Array.from({ length: 5 }, async () => {
      // The five loops share one array. `pop` runs without a pause in between, so no body is sent
      // twice. With 100 ms per reply, 500 bodies take at least 10 seconds.
      for (let body = bodies.pop(); body; body = bodies.pop())
        await (await fetch(server.url, { method: 'POST', body })).text()
    }),
  )
  const bare = performance.now()

  report(`queuing ${EVENTS} events`, `${(queued - queuing).toFixed(0)} ms`)
  report('sending them, passes back to back', `${((sent - queued) / 1000).toFixed(2)} s`)
  report('bare requests, 5 in flight', `${((bare - sent) / 1000).toFixed(2)} s`)
  await server.stop()
  await rm(folder, { recursive: true })
}
