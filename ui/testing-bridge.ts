// The fake bridge for tests of the page. Importing it installs the bridge, so import it before the code under test
// (`await import(…)` that code). Requests pass through the real bridge methods and the real input schemas.
import { cleanup, configure } from '@testing-library/react'
import { afterEach, beforeEach, expect } from 'vitest'
import { AppError } from '../common/app-error'
import { callForms } from '../common/ipc/bridge-script'
import { createBridgeApi } from '../common/ipc/client'
import type { WindowEvents } from '../common/ipc/events'
import type { Handlers, RequestRow } from '../common/ipc/request'
import { type RequestChannel, type Requests, requests } from '../common/ipc/requests'
import type { PageSettings } from '../common/page-settings'
import { chatSiteUrls } from '../common/settings'

// On a busy computer, a screen's first render takes longer than the default of one second.
configure({ asyncUtilTimeout: 10_000 })

// jsdom is never idle.
globalThis.requestIdleCallback ??= callback => Number(setTimeout(callback))

type FakeHandlers = Partial<Handlers<Requests, void>>

let handlers: FakeHandlers = {}
let received: { channel: string; value: unknown }[] = []
const listeners = new Set<{ event: string; listener(value: unknown): void }>()

/** The listeners of modules, which last as long as the page. */
let lasting = new Set(listeners)

beforeEach(() => {
  handlers = { 'tracking:track': () => {}, 'unsent-input:write': () => {} }
  received = []
  lasting = new Set(listeners)
})

/** Takes the screens away. Each must have ended its subscriptions, or it would go on reacting to events. */
afterEach(() => {
  cleanup()
  const forgotten = [...listeners].filter(entry => !lasting.has(entry)).map(({ event }) => event)
  expect(forgotten, 'events that are still listened to').toEqual([])
})

/** The main process as the page sees it. Handlers and recorded calls are reset before each test. */
export const fakeMain = {
  /** Adds or replaces handlers. A handler returns the data, or throws an `AppError` for an error reply. */
  handle(added: FakeHandlers) {
    Object.assign(handlers, added)
  },
  send<E extends keyof WindowEvents>(event: E, value: WindowEvents[E]) {
    for (const entry of [...listeners]) if (entry.event === event) entry.listener(value)
  },
  /** Returns how many requests came in, not counting usage events. */
  requests: () => received.filter(({ channel }) => channel !== 'tracking:track').length,
  /** Returns the inputs of all requests on the channel, oldest first. */
  calls<C extends RequestChannel>(channel: C) {
    return received
      .filter(call => call.channel === channel)
      .map(({ value }) => value as Parameters<Handlers<Requests, void>[C]>[0])
  },
}

async function invoke(channel: string, value: unknown) {
  received.push({ channel, value })
  const handler = handlers[channel as RequestChannel] as ((input: unknown) => unknown) | undefined
  if (!handler) throw new Error(`No handler for "${channel}"`)
  const { input, options }: RequestRow = requests[channel as RequestChannel]
  if (options.raw) return handler(input.parse(value))
  try {
    return { data: await handler(input.parse(value)) }
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    return { error: { code: error.code, message: error.message, details: error.details } }
  }
}

function on(event: string, listener: (value: unknown) => void) {
  const entry = { event, listener }
  listeners.add(entry)
  return () => void listeners.delete(entry)
}

/** What the page reads as `pageSettings`; a test may change it before it imports the page's code. */
export const fakeSettings = {
  serviceUrl: 'http://service.example',
  version: '1.8.0',
  isDevelopment: true,
  platform: 'linux',
  chatSiteUrls: chatSiteUrls({}),
  paymentOrigins: ['https://*.pay.example'],
} as PageSettings

Object.assign(globalThis, createBridgeApi({ invoke, on }, callForms), { velmoraSettings: fakeSettings })
