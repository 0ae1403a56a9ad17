import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseHTML } from 'linkedom'
import { onTestFinished } from 'vitest'
import { type RunningService, type ServiceOptions, startService } from './index'
import { type Script, type ScriptedModelOptions, startScriptedModel } from './testing-model'

/** Creates a folder that is removed after the test, or by the hook passed as `later`. */
export function temporaryFolder(later: (remove: () => void) => void = onTestFinished) {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-service-'))
  later(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** Starts the real service on a free port and stops it when the test ends. */
export async function startTestService(options: Partial<ServiceOptions> = {}) {
  const service = await startService({ dataFolder: options.dataFolder ?? temporaryFolder(), ...options })
  onTestFinished(() => service.stop())
  return service
}

/** Starts a scripted model that stops when the test ends. */
export async function startTestModel(script?: Script, options?: ScriptedModelOptions) {
  const model = await startScriptedModel(script, options)
  onTestFinished(() => model.stop())
  return model
}

/** Replaces the settings file in a service's data folder. It applies from the next request on. */
export function writeServiceSettings(dataFolder: string, values: Record<string, string>) {
  const lines = Object.entries(values).map(([name, value]) => `${name}='${value}'\n`)
  mkdirSync(dataFolder, { recursive: true })
  writeFileSync(join(dataFolder, 'settings.env'), lines.join(''))
}

/** Makes every later `fetch` of the test give up on a silent server after this time instead of five minutes. */
export async function shortenSilence(milliseconds: number) {
  const name = Symbol.for('undici.globalDispatcher.1')
  const holder = globalThis as Record<symbol, any>
  await fetch('data:,') // Node creates the dispatcher for its first request.
  const original = holder[name]
  holder[name] = new original.constructor({ bodyTimeout: milliseconds, headersTimeout: milliseconds })
  onTestFinished(() => void (holder[name] = original))
  return { patient: { dispatcher: original } as RequestInit }
}

/** Returns what a reader sees of a page, or of one of its elements, as one line. */
export const visibleText = (source: string, selector = 'main') =>
  parseHTML(source).document.querySelector(selector)?.textContent?.replace(/\s+/g, ' ').trim()

interface ApiCall {
  token?: string
  json?: unknown
  headers?: Record<string, string>
  signal?: AbortSignal
}

/** Calls the API, with POST if there is a body and with GET otherwise. */
export async function callApi(
  { url }: RunningService,
  path: string,
  { token, json, headers, signal }: ApiCall = {},
) {
  const response = await fetch(`${url}/api/${path}`, {
    method: json === undefined ? 'GET' : 'POST',
    headers: { ...(token && { Authorization: `Bearer ${token}` }), ...headers },
    body: json === undefined ? undefined : JSON.stringify(json),
    signal,
  })
  return { status: response.status, headers: response.headers, ...((await response.json()) as ApiReply) }
}

interface ApiReply {
  code: number | string
  message: string
  data: any
}

/** Starts a server with a custom handler for one test. Returns the base address for the settings. */
export async function startPlatform(answer: RequestListener) {
  const server = createServer(answer)
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
}
