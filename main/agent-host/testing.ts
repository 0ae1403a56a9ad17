import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, onTestFinished, vi } from 'vitest'
import type { AppWindow, IpcEvent } from '../../runtime/types'
import { nodeProcess } from '../../scripts/build.mjs'
import { startTestModel, temporaryFolder } from '../../service/testing'
import type { Script } from '../../service/testing-model'
import { setActiveAccountId } from '../accounts/active-account'
import { TokenStore } from '../accounts/token-store'
import type { BrowserHost } from '../browser/browser-host'
import { PageGate } from '../browser/page-gate'
import { insertBrand, openTestDatabase } from '../db/testing'
import { registerAgentRequests } from '../ipc/agent-requests'
import { type AgentHost, createAgentHost, type Dependencies } from './agent-host'

/** Bundles a worker script for the tests of one file and returns its path. */
export async function buildWorker(entry: 'worker/start.ts' | 'main/agent-host/testing-worker.ts') {
  const folder = temporaryFolder(afterAll)
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  symlinkSync(join(import.meta.dirname, '../../node_modules'), join(folder, 'node_modules'), 'junction')
  await build(nodeProcess(entry, folder, 'worker.js'))
  return join(folder, 'worker.js')
}

/** Starts the agent host with real worker processes, a real database and a window that records its events. */
export function startTestHost(options: Partial<Dependencies> & { workerPath: string }) {
  const db = openTestDatabase()
  const userDataDir = options.userDataDir ?? temporaryFolder()
  const tracked: Record<string, any>[] = []
  const banners: (string | null)[] = []
  const browserHost = {
    setOverlayBrand: async (name: string | null) => void banners.push(name),
    keepOpen: () => () => {},
  } as BrowserHost
  const handlers = new Map<string, (event: IpcEvent, value: unknown) => unknown>()

  const pageGate = new PageGate({
    getOccupancy: () => host.scheduledRuns.getOccupancy(),
    claimPage: signal => host.scheduledRuns.claimPage(signal),
  })
  const host: AgentHost = createAgentHost({
    db,
    userDataDir,
    isPackaged: false,
    track: (name, properties) => void tracked.push({ name, ...properties }),
    broadcast: (event, value) => window.send(event, value),
    domainHandlers: {},
    getBrowserHost: () => browserHost,
    pageGate,
    pushBrands() {},
    ...options,
  })
  registerAgentRequests({ handle: (channel, handler) => void handlers.set(channel, handler) }, host)
  onTestFinished(() => {
    host.scheduledRuns.stop()
    host.pool.killAll()
  })

  function openWindow(id: string) {
    const events: [channel: string, value: any][] = []
    const send = (channel: string, value?: unknown) => void events.push([channel, value])
    const life = new EventEmitter()
    const on: AppWindow['on'] = (event, listener) => {
      life.on(event, listener)
      return () => void life.off(event, listener)
    }
    const sender = { send, on } as AppWindow
    host.addWindow(id, sender)
    return {
      send,
      reload: () => life.emit('didNavigate'),
      events,
      heard: (channel: string) => events.filter(([name]) => name === channel).map(([, value]) => value),
      /** Calls a channel as the page does. Returns the reply's data and throws its error record. */
      async ask(channel: string, value?: unknown) {
        const { data, error } = (await handlers.get(channel)!({ sender }, value)) as any
        if (error) throw error
        return data
      },
    }
  }
  const window = openWindow('main')

  /** Adds a brand and returns helpers for calling its worker. */
  function addBrand(name: string, accountId = 'account') {
    const worker = { accountId, brandId: insertBrand(db, randomUUID(), name) }
    const call = (type: string, params?: unknown, fields?: object) =>
      window.ask('agent-transport:request', { ...worker, threadId: 'thread', type, params, ...fields })
    return { ...worker, worker, call }
  }

  return { ...host, db, userDataDir, pageGate, tracked, banners, window, openWindow, addBrand }
}

/** Starts the host with a signed-in account whose workers talk to a scripted model. */
export async function startHostWithModel(options: Parameters<typeof startTestHost>[0], script?: Script) {
  const model = await startTestModel(script, { asProxy: true })
  vi.stubEnv('VELMORA_LLM_PROXY_URL', model.url)
  onTestFinished(() => void vi.unstubAllEnvs())
  const host = startTestHost(options)
  const tokens = new TokenStore(host.userDataDir, 'account')
  const claims = Buffer.from(JSON.stringify({ exp: Date.now() / 1000 + 3600 })).toString('base64url')
  tokens.setAccessToken(`header.${claims}.signature`)
  setActiveAccountId(host.userDataDir, 'account')
  return { ...host, model, tokens }
}

export function isAlive(processId: number) {
  try {
    return process.kill(processId, 0)
  } catch {
    return false
  }
}
