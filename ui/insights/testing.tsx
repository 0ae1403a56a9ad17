import { act, cleanup, fireEvent, screen, within } from '@testing-library/react'
import type { ReactElement } from 'react'
import { toast } from 'sonner'
import { afterEach, beforeEach, expect, vi } from 'vitest'
import type { RelatedArticlePage } from '../../common/insights'
import type { RequestChannel } from '../../common/ipc/requests'
import type { AiPlatform } from '../../common/schemas/platforms'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'
import { useWorkspaceStore } from '../workspace-store'

export { fakeMain, readScreen }

/** The size of every chart. */
export const CHART = { width: 600, height: 300 }
globalThis.ResizeObserver = class {
  constructor(private readonly report: ResizeObserverCallback) {}
  observe() {
    this.report([{ contentRect: CHART } as ResizeObserverEntry], this)
  }
  unobserve() {}
  disconnect() {}
}

export const brandId = '2c963f66-58cc-4372-a567-0e02b2c3d479'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(toast, 'error').mockClear()
  useWorkspaceStore.setState(useWorkspaceStore.getInitialState())
  fakeMain.handle({
    'analysis:queue': () => ({ waiting: {}, obstacle: null, refused: {}, minutesLeft: null }),
    'platforms:list': () => [{ code: 'kimi', name: 'Kimi' } as AiPlatform],
  })
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

/** Advances the clock and lets replies, and the requests that follow from them, reach the screen. */
export async function elapse(ms = 0) {
  for (const step of [ms, 1, 1, 1]) await act(() => vi.advanceTimersByTimeAsync(step))
}

export const after = <T,>(ms: number, value: T) => new Promise<T>(resolve => setTimeout(resolve, ms, value))

export async function show(page: ReactElement) {
  const view = renderScreen(page)
  await elapse()
  return view
}

export async function press(role: string, name: string | RegExp, area = document.body) {
  fireEvent.click(within(area).getByRole(role, { name }))
  await elapse()
}

export async function changeFilter(fields: Parameters<typeof useWorkspaceStore.setState>[0] | object) {
  act(() => useWorkspaceStore.setState(fields))
  await elapse()
}

export async function closeDialog() {
  fireEvent.keyDown(dialog(), { key: 'Escape' })
  await elapse()
}

export const section = (name: string) => screen.getByRole('region', { name, hidden: true })
export const dialog = () => screen.getByRole('dialog')
/** Returns the lines of the screen that hold a loading placeholder. */
export const waiting = () => readScreen().filter(line => /…|加载中/.test(line))
export const itemsOf = (area: HTMLElement) => [...area.querySelectorAll('li')].map(item => item.textContent)

/** Returns the rows of a chart's table, including the header, with "|" between the cells. */
export const tableOf = (name: string) =>
  [...screen.getByRole<HTMLTableElement>('table', { name }).rows].map(row =>
    [...row.cells].map(cell => cell.textContent).join('|'),
  )

/** Returns the place of an SVG element, which its own and its ancestors' attributes add up to. */
export function placeOf(element: Element): { x: number; y: number } {
  const number = (name: string) => Number(element.getAttribute(name) ?? 0)
  const [, x = 0, y = 0] =
    /^translate\((\S+?)(?: (\S+))?\)/.exec(element.getAttribute('transform') ?? '') ?? []
  const parent = element.parentElement?.closest('g')
  const from = parent ? placeOf(parent) : { x: 0, y: 0 }
  return {
    x: from.x + number('x') + number('cx') + Number(x),
    y: from.y + number('y') + number('cy') + Number(y),
  }
}

/** Returns the label with this text in a chart's picture. */
export const labelIn = (chart: string, text: string) =>
  [...picture(chart).querySelectorAll('text')].find(label => label.textContent.includes(text))!

const picture = (chart: string) => screen.getByRole('img', { name: chart })

/** Moves the pointer over a chart and returns its tooltip. A coordinate left out is that of the chart's middle. */
export function tooltipAt(
  chart: string,
  { x = CHART.width / 2, y = CHART.height / 2 }: { x?: number; y?: number },
) {
  fireEvent.pointerMove(picture(chart).querySelector('svg')!, { clientX: x, clientY: y })
  return within(picture(chart)).queryByRole('tooltip')?.textContent
}

/** Returns the input of the last request on each channel. */
export const lastRequests = (...channels: RequestChannel[]) =>
  channels.map(channel => fakeMain.calls(channel).at(-1) as object)

/** Returns the time range of the first request, which must last for so many seconds. */
export function lastingFor(seconds: number, [request]: object[]) {
  const { startTime, endTime } = request as { startTime: number; endTime: number }
  expect(endTime - startTime).toBe(seconds)
  return { startTime, endTime }
}

export const shownErrors = () => vi.mocked(toast.error).mock.calls.map(([message]) => message)

export const eventsNamed = (name: string) =>
  fakeMain.calls('tracking:track').flatMap(event => (event.name === name ? [event.properties] : []))

/** Returns the numbers, from 1, of the items on one page of a list. */
export const numbersOnPage = (total: number, { pageNo, pageSize }: { pageNo: number; pageSize: number }) =>
  Array.from({ length: total }, (_, index) => index + 1).slice((pageNo - 1) * pageSize, pageNo * pageSize)

export const sourcePage = (
  total: number,
  page: { pageNo: number; pageSize: number },
): RelatedArticlePage => ({
  items: numbersOnPage(total, page).map(number => ({
    title: `文章${number}`,
    summary: '',
    ref_url: `https://a.cn/${number}`,
    source: '知乎',
    keywords: [],
    date_time: 1_735_660_800,
    published_at: number === 1 ? '2024-05-01' : '3 天前',
    is_match: false,
  })),
  page_info: { page_no: page.pageNo, page_size: page.pageSize, total_item_count: total },
})
