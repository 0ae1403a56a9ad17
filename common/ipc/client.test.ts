import { describe, expect, it, vi } from 'vitest'
import * as bridge from './bridge-api'
import { callForms } from './bridge-script'
import { createBridgeApi } from './client'
import { requests } from './requests'

function setUp(reply: unknown = {}) {
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const invoke = vi.fn(async (_channel: string, _value?: unknown) => reply)
  const api = createBridgeApi(
    {
      invoke,
      on(channel, listener) {
        if (!listeners.has(channel)) listeners.set(channel, new Set())
        listeners.get(channel)!.add(listener)
        return () => listeners.get(channel)!.delete(listener)
      },
    },
    callForms,
  )
  return {
    api,
    invoke,
    emit: (channel: string, value: unknown) => listeners.get(channel)?.forEach(f => f(value)),
  }
}

describe('requests', () => {
  it('offers a bridge method for every declared request but the internal ones', () => {
    const channelsOf = (entry: unknown): unknown[] =>
      typeof entry === 'object' ? Object.values(entry!).flatMap(channelsOf) : [entry]
    const offered = channelsOf(bridge)
    const withoutMethod = Object.keys(requests).filter(channel => !offered.includes(channel))
    expect(withoutMethod.sort()).toEqual(['opportunities:abandon', 'window:log'])
  })

  it.each([
    [
      'passes one argument through',
      (a: any) => a.electronBrowserAPI.navigate({ url: 'u' }),
      'browser:navigate',
      { url: 'u' },
    ],
    [
      'packs positional arguments',
      (a: any) => a.electronAPI.localfiles.writeText('p', 'c'),
      'localfiles:writeText',
      { path: 'p', content: 'c' },
    ],
    [
      'takes a channel of another name',
      (a: any) => a.electronAPI.updates.checkForUpdates(),
      'updates:check',
      undefined,
    ],
  ])('%s', async (_, call, channel, value) => {
    const { api, invoke } = setUp()
    await call(api)
    expect(invoke).toHaveBeenCalledWith(channel, value)
  })

  it('turns a rejected request into an error reply', async () => {
    const { api, invoke } = setUp()
    invoke.mockRejectedValue(new Error('No handler'))
    expect((await api.electronAPI.brands.list()).error?.code).toBe('internal')
    await expect(api.electronAPI.window.confirmClose()).rejects.toThrow('No handler')
  })

  it("returns the envelope, or unwraps it when the request's row says so", async () => {
    const failure = { error: { code: 'not_found', message: 'no' } }
    const { api } = setUp(failure)
    await expect(api.electronAPI.localfiles.readText('x')).resolves.toEqual(failure)
    await expect(api.electronAPI.auth.getAccessToken()).rejects.toEqual(failure.error)
    await expect(setUp({ data: null }).api.electronAPI.auth.getAccessToken()).resolves.toBeNull()
  })
})

describe('events', () => {
  it('registers a listener once and removes it by reference or with the returned function', () => {
    const { api, emit } = setUp()
    const listener = vi.fn()
    api.electronBrowserAPI.onStatusChanged(listener)
    const end = api.electronBrowserAPI.onStatusChanged(listener)
    emit('browser:statusChanged', { state: 'idle' })
    expect(listener.mock.calls).toEqual([[{ state: 'idle' }]])
    api.electronBrowserAPI.offStatusChanged(listener)
    end()
    api.electronBrowserAPI.offStatusChanged(() => {})
    emit('browser:statusChanged', {})
    expect(listener).toHaveBeenCalledTimes(1)
  })

  it('passes the value to raw listeners as the second argument', () => {
    const { api, emit } = setUp()
    const listener = vi.fn()
    api.electronAPI.brands.onBrandFilesChanged(listener)
    emit('brand-files:changed', { filename: 'a' })
    expect(listener.mock.calls[0][1]).toEqual({ filename: 'a' })
  })
})
