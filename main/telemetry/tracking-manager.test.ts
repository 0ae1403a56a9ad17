import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'
import { newProcessState, type ProcessState } from '../base/process-state'
import { AppSettingsRepo } from '../db/app-settings-repo'
import { openTestDatabase } from '../db/testing'
import type { TrackingQueueEvent } from './event-queue'
import { TrackingManager } from './tracking-manager'

interface Received {
  type: string
  payload: { profileId: string; name?: string; properties: Record<string, unknown> }
}

let server: Server
let dir: string
let pendingFile: string
let settings: AppSettingsRepo
let received: Received[]
let headers: IncomingHttpHeaders
let inFlight: { now: number; most: number }
let nextReply: { status: number; body?: string; delayMs?: number; holdUntilInFlight?: number }
let resume: (() => void) | undefined
let online: boolean
let warnings: string[]
const managers: TrackingManager[] = []

beforeEach(async () => {
  dir = mkdtempSync(join(tmpdir(), 'accounts-telemetry-'))
  pendingFile = join(dir, 'pending_telemetry.json')
  const db = openTestDatabase()
  settings = new AppSettingsRepo(() => db)
  received = []
  inFlight = { now: 0, most: 0 }
  nextReply = { status: 200 }
  online = true
  warnings = []
  vi.spyOn(log, 'warn').mockImplementation(text => void warnings.push(text))
  server = createServer(async (request, response) => {
    inFlight.most = Math.max(inFlight.most, ++inFlight.now)
    let text = ''
    for await (const chunk of request) text += chunk
    received.push(JSON.parse(text))
    headers = request.headers
    do await new Promise(done => setTimeout(done, nextReply.delayMs ?? 1))
    while (inFlight.most < (nextReply.holdUntilInFlight ?? 0))
    inFlight.now--
    response.writeHead(nextReply.status).end(nextReply.body ?? '{}')
  }).listen(0, '127.0.0.1')
  await new Promise(done => server.once('listening', done))
  vi.stubEnv('VELMORA_ANALYTICS_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`)
})
afterEach(() => {
  for (const manager of managers.splice(0)) manager.destroy()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  server.closeAllConnections()
  server.close()
  rmSync(dir, { recursive: true })
})

/** Simulates one run of the application. Only the runtime is faked. */
function startRun(state: Partial<ProcessState> = {}) {
  const application = {
    version: '1.9.9',
    userAgent: 'Mozilla/5.0 Chrome/156.0.1.2 Safari/537.36',
    crashDumpsPath: join(dir, 'dumps'),
    isOnline: () => online,
    on: (_: string, listener: () => void) => {
      resume = listener
      return () => void (resume = undefined)
    },
  } as unknown as Application
  const manager = new TrackingManager(application, settings, dir, { ...newProcessState(), ...state })
  managers.push(manager)
  return manager
}
const names = () => received.map(({ payload }) => payload.name)
const properties = () => received.at(-1)!.payload.properties
const saved = (): TrackingQueueEvent[] => JSON.parse(readFileSync(pendingFile, 'utf8'))
const arrived = (count: number) => expect.poll(() => received).toHaveLength(count)

test('an event arrives with its context, without home folders, under a hashed id', async () => {
  vi.stubEnv('VELMORA_ANALYTICS_CLIENT_SECRET', 'sec_1')
  const manager = startRun({ mainProcessStartTime: Date.now() - 500, mainInitMs: 200 })
  manager.track('sys_app_startup', { $os: 'mine', where: [{ path: '/users/ann/a.js' }], main_init_ms: 1 })
  await manager.initialize()
  await arrived(1)
  expect(headers).toMatchObject({ 'openpanel-client-secret': 'sec_1', 'content-type': 'application/json' })
  expect(headers['openpanel-client-id']).toHaveLength(36)
  expect(received[0].type).toBe('track')
  expect(properties()).toMatchObject({
    $os: process.platform,
    $browser_version: '156.0.1.2',
    app_version: '1.9.9',
    client_id: '',
    main_init_ms: 200,
    startup_type: 'cold',
    where: [{ path: '[USER_HOME]/a.js' }],
  })
  expect(Object.keys(properties()).at(-1)).toBe('__timestamp')

  manager.identify('user-7', { plan: 'pro' })
  manager.track('login_failed')
  manager.clear()
  manager.track('auth_logout')
  resume!()
  await arrived(4)
  // Several requests are in flight at once, so they can arrive in any order.
  const payloads = received.map(({ payload }) => payload)
  const identified = received.find(({ type }) => type === 'identify')!.payload
  const [failed, out] = ['login_failed', 'auth_logout'].map(name => payloads.find(p => p.name === name)!)
  expect(identified.properties).toMatchObject({ plan: 'pro' })
  expect(identified).not.toHaveProperty('name')
  expect(failed.properties.error_stack).toContain('tracking-manager.test')
  expect(failed.profileId).toBe(identified.profileId)
  expect(out.profileId).not.toBe(identified.profileId)
  expect(JSON.stringify(received)).not.toContain('user-7')
  expect(out.properties.client_id).toBe(settings.get('device_id'))
})

test('a pass sends 30 events with 5 requests in flight, and accepts new events meanwhile', async () => {
  nextReply = { status: 200, delayMs: 10, holdUntilInFlight: 5 }
  const manager = startRun()
  for (let i = 0; i < 70; i++) manager.track('screen_view', { i })
  await manager.initialize()
  manager.track('screen_close')
  await arrived(30)
  await new Promise(done => setTimeout(done, 100))
  expect([received.length, inFlight.most]).toEqual([30, 5])
  manager.track('sys_port_bind_collision')
  await arrived(60)
  await expect.poll(() => manager.flushQueue().then(() => received)).toHaveLength(72)
  expect(names().slice(-2)).toEqual(['screen_close', 'sys_port_bind_collision'])
})

test('undelivered events survive a quit and are sent after the next start', async () => {
  const { port } = server.address() as AddressInfo
  await new Promise(done => server.close(done))
  const first = startRun()
  await first.initialize()
  for (let i = 0; i < 8; i++) first.track('screen_view', { i })
  await first.flushQueue()
  first.track('sys_app_quit')
  first.savePendingEventsSync()
  first.destroy()
  expect(resume).toBeUndefined()
  expect(saved().map(({ attempts }) => attempts)).toEqual([1, 1, 1, 1, 1, 0, 0, 0, 0])

  await new Promise(done => server.listen(port, '127.0.0.1', () => done(undefined)))
  await startRun().initialize()
  await arrived(9)
  expect(new Set(received.map(({ payload }) => payload.properties.session_id)).size).toBe(1)
  expect(existsSync(pendingFile)).toBe(false)
})

test.each([
  { what: 'an error status', reply: { status: 500 }, sent: 8 },
  {
    what: 'an error status that speaks of a timeout',
    reply: { status: 504, body: 'gateway timeout' },
    sent: 5,
  },
])('$what counts as an attempt; the event is dropped after five', async ({ reply, sent }) => {
  const manager = startRun()
  await manager.initialize()
  nextReply = reply
  for (let i = 0; i < 8; i++) manager.track('screen_view')
  await manager.flushQueue()
  expect(received).toHaveLength(sent)
  for (let pass = 0; pass < 4; pass++) await manager.flushQueue()
  manager.savePendingEventsSync()
  expect(sent === 8 ? existsSync(pendingFile) : saved().length).toBe(sent === 8 ? false : 3)
})

test('offline nothing is sent and no attempt is counted', async () => {
  online = false
  const requests = vi.spyOn(globalThis, 'fetch')
  const manager = startRun()
  await manager.initialize()
  manager.track('sys_process_crash')
  await manager.flushQueue()
  expect(requests).not.toHaveBeenCalled()
  online = true
  resume!()
  await arrived(1)
})

test('the queue keeps the newest 500 events, also when it loads the pending file', async () => {
  const early = startRun()
  for (let i = 0; i < 503; i++) early.track('screen_view', { i })
  expect(warnings.filter(text => text.includes('exceeded'))).toHaveLength(1)
  early.savePendingEventsSync()
  expect(JSON.parse(saved()[0].properties).i).toBe(3)

  writeFileSync(
    pendingFile,
    JSON.stringify([...saved(), ...saved().map(event => ({ ...event, id: `${event.id}2` }))]),
  )
  online = false
  const late = startRun()
  await late.initialize()
  expect(existsSync(pendingFile)).toBe(false)
  late.savePendingEventsSync()
  expect(saved()).toHaveLength(500)
})

test("a run that never opens its database keeps the previous run's events in the file", () => {
  for (const name of ['sys_app_quit', 'sys_unhandled_exception'] as const) {
    const run = startRun()
    run.track(name)
    run.savePendingEventsSync()
    run.savePendingEventsSync()
  }
  expect(saved().map(({ name }) => name)).toEqual(['sys_app_quit', 'sys_unhandled_exception'])
})

test('without a client id analytics is off', async () => {
  vi.stubEnv('VELMORA_ANALYTICS_CLIENT_ID', '')
  const manager = startRun()
  manager.track('sys_process_crash')
  await manager.initialize()
  manager.track('sys_process_crash')
  manager.savePendingEventsSync()
  expect([received.length, existsSync(pendingFile)]).toEqual([0, false])
})

test('crash dumps of an earlier run are reported once and deleted', async () => {
  mkdirSync(join(dir, 'dumps/new'), { recursive: true })
  for (const name of ['a.dmp', 'new/b.dmp', 'c.DMP']) writeFileSync(join(dir, 'dumps', name), '')
  await startRun().initialize()
  await expect.poll(() => existsSync(join(dir, 'dumps/new/b.dmp'))).toBe(false)
  resume!()
  await arrived(1)
  expect(properties()).toMatchObject({ crash_dump_count: 2, dump_files: ['a.dmp', 'b.dmp'] })
  expect(existsSync(join(dir, 'dumps/c.DMP'))).toBe(true)
})

test('a TLS failure of the analytics endpoint is reported once per run, others every time', async () => {
  const manager = startRun()
  vi.stubEnv('VELMORA_ANALYTICS_URL', process.env.VELMORA_ANALYTICS_URL!.replace('http:', 'https:'))
  await manager.initialize()
  for (let i = 0; i < 3; i++) {
    manager.track('screen_view')
    await manager.flushQueue()
  }
  manager.savePendingEventsSync()
  const anomalies = saved().filter(({ name }) => name === 'sys_ssl_handshake_anomaly')
  expect(anomalies.map(({ properties }) => JSON.parse(properties).domain)).toEqual(['127.0.0.1'])

  const expired = Object.assign(new Error('certificate has expired'), { code: 'CERT_HAS_EXPIRED' })
  expect(manager.trackSslAnomalyIfAny(expired, 'https://other.example/a')).toBe(true)
  expect(manager.trackSslAnomalyIfAny(expired, 'other.example')).toBe(true)
  expect(manager.trackSslAnomalyIfAny(new Error('disk full'))).toBe(false)
})
