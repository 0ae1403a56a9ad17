// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { BrowserStatus } from '../../common/browser-status'

const browser = vi.hoisted(() => {
  const listeners: ((status: any) => void)[] = []
  const api = {
    getStatus: vi.fn(),
    navigate: vi.fn(async () => ({})),
    takeover: vi.fn(async () => ({})),
    updateContainerBounds: vi.fn(async () => ({})),
    onStatusChanged: (listener: () => void) => {
      listeners.push(listener)
      return () => {}
    },
    onNavigationChanged: () => () => {},
  }
  Object.assign(globalThis, {
    electronBrowserAPI: api,
    electronAPI: { tracking: { track: async () => ({}) } },
    ResizeObserver: class {
      observe() {}
      disconnect() {}
    },
  })
  return { ...api, listeners }
})
const { BrowserTab } = await import('./browser-tab')
const { TooltipProvider } = await import('../kit/tooltip')

const open: BrowserStatus = {
  state: 'agent_control',
  url: 'https://chat.example/',
  title: '',
  partition: '',
  viewportOverride: null,
}
const announce = (status: Partial<BrowserStatus>) =>
  browser.listeners.forEach(listener => listener({ ...open, ...status }))
const show = (status: Partial<BrowserStatus>) => {
  browser.getStatus.mockResolvedValue({ data: { ...open, ...status } })
  render(
    <TooltipProvider>
      <BrowserTab />
    </TooltipProvider>,
  )
}
const field = () => screen.getByLabelText('网址输入') as HTMLInputElement
const enter = (address: string) => {
  fireEvent.change(field(), { target: { value: address } })
  fireEvent.keyDown(field(), { key: 'Enter' })
}

beforeEach(() => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
})
afterEach(() => {
  cleanup()
  vi.clearAllMocks()
  browser.listeners.length = 0
})

test('a takeover that automation asks for shows its reason, also after the page was loaded anew', async () => {
  show({ takeoverRequested: true, takeoverReason: '请完成验证' })
  expect(await screen.findByText('请接管控制：请完成验证')).toBeTruthy()
  fireEvent.click(screen.getAllByRole('button', { name: '接管控制' })[0])
  expect(browser.takeover).toHaveBeenCalled()
  announce({ state: 'user_control' })
  expect((await screen.findAllByRole('button', { name: '交还 Agent' }))[0]).toBeTruthy()
})

test('addresses are completed, refused when they are none of the web, and kept when they lead nowhere', async () => {
  show({ state: 'idle' })
  announce({ state: 'idle', url: '' })
  enter('file:///etc/passwd')
  expect(await screen.findByText('不支持该协议，仅允许 http/https 地址')).toBeTruthy()
  expect(browser.navigate).not.toHaveBeenCalled()

  browser.navigate.mockResolvedValueOnce({ error: { code: 'internal', message: '' } })
  enter(' liye.example ')
  expect(browser.navigate).toHaveBeenCalledWith({ url: 'https://liye.example' })
  expect(await screen.findByText('网页无法打开，请检查网址和网络后重试')).toBeTruthy()
  expect(field().value).toBe('https://liye.example')

  announce({ state: 'idle', url: '' })
  await waitFor(() => expect(screen.queryByRole('alert')).toBeNull())
})

test('a page that opens meanwhile leaves the address alone that is being typed', async () => {
  show({})
  await waitFor(() => expect(field().value).toBe(open.url))
  fireEvent.change(field(), { target: { value: 'liye.exa' } })
  announce({ url: 'https://other.example/' })
  expect(field().value).toBe('liye.exa')
  fireEvent.blur(field())
  announce({ url: 'https://other.example/next' })
  await waitFor(() => expect(field().value).toBe('https://other.example/next'))
})
