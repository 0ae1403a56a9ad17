// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Brand } from '../../../common/schemas/brands'
import { fakeMain } from '../../testing-bridge'
import { renderScreen } from '../../testing-screen'

const { RightPanel } = await import('./right-panel')
const { TAB_CONFIG } = await import('./tabs')
const { useWorkspaceStore } = await import('../../workspace-store')
const { loadTabOrder } = await import('../tab-order')

const brandId = crypto.randomUUID()

// The pages have tests of their own.
for (const config of Object.values(TAB_CONFIG))
  config.load = async () => props => `${config.label} of ${props.brandId}`

const TAB_WIDTH = 100
let stripWidth: number

beforeEach(() => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  localStorage.clear()
  useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true)
  useWorkspaceStore.getState().setCurrentBrand({ id: brandId } as Brand)
  fakeMain.handle({ 'media-delivery:sync-orders': () => Promise.reject(new Error('offline')) })

  // jsdom has no layout: the tabs stand side by side, and the strip shows a part of them.
  stripWidth = 7 * TAB_WIDTH
  const position = (element: Element) => [...(element.parentElement?.children ?? [])].indexOf(element)
  vi.spyOn(HTMLElement.prototype, 'offsetLeft', 'get').mockImplementation(function (this: HTMLElement) {
    return position(this) * TAB_WIDTH
  })
  vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(TAB_WIDTH)
  vi.spyOn(Element.prototype, 'clientWidth', 'get').mockImplementation(() => stripWidth)
  vi.spyOn(Element.prototype, 'scrollWidth', 'get').mockReturnValue(7 * TAB_WIDTH)
  Element.prototype.scrollIntoView = () => {}
  Element.prototype.scrollTo = function (this: Element, options: ScrollToOptions) {
    this.scrollLeft = Math.min(options.left!, this.scrollWidth - this.clientWidth)
    fireEvent.scroll(this)
  } as Element['scrollTo']
  globalThis.ResizeObserver = class {
    constructor(private readonly report: () => void) {}
    observe() {
      this.report()
    }
    unobserve() {}
    disconnect() {}
  } as never
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const show = async () => {
  renderScreen(<RightPanel brandId={brandId} onCreateTaskClick={() => {}} />)
  await pass(0)
}
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const tabs = () => screen.getAllByRole('tab').map(tab => tab.textContent)
const tab = (name: string) => screen.getByRole('tab', { name })
const selected = () => screen.getByRole('tab', { selected: true }).textContent
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))

test('a tab opens by click or key, and the sources fetch the state of the brand’s orders', async () => {
  await show()
  expect(tabs()).toEqual(['知识库', 'AI 洞察', 'AI 信源', 'AI 情感', '品牌配置', '定时任务', '浏览器'])
  for (const [key, name] of [
    ['ArrowLeft', '浏览器'],
    ['ArrowRight', '知识库'],
    ['End', '浏览器'],
    ['Home', '知识库'],
    ['ArrowRight', 'AI 洞察'],
    ['a', 'AI 洞察'],
  ]) {
    fireEvent.keyDown(tab(selected()!), { key })
    expect([key, selected(), document.activeElement?.textContent]).toEqual([key, name, name])
  }
  fireEvent.click(tab('AI 信源'))
  await pass(50)
  expect(screen.getByRole('tabpanel', { name: 'AI 信源' }).textContent).toBe(`AI 信源 of ${brandId}`)
  expect(fakeMain.calls('media-delivery:sync-orders')).toEqual([{ brandId }])
})

test('buttons scroll to the tabs that a narrow strip hides', async () => {
  stripWidth = 300
  await show()
  const sides = () => ['向左滚动', '向右滚动'].filter(name => screen.queryByRole('button', { name }))
  expect(sides()).toEqual(['向右滚动'])
  press('向右滚动')
  expect([sides(), screen.getByRole('tablist').scrollLeft]).toEqual([['向左滚动'], 400])
  press('向左滚动')
  expect([sides(), screen.getByRole('tablist').scrollLeft]).toEqual([['向右滚动'], 0])
})

/** Holds the mouse button down on a tab, moves the pointer, and lets go. */
async function drag(
  name: string,
  { holdMs, to, end = 'pointerup' }: { holdMs: number; to: number[]; end?: string },
) {
  const start = tabs().indexOf(name) * TAB_WIDTH + 10
  fireEvent.pointerDown(tab(name), { button: 0, clientX: start })
  await pass(holdMs)
  for (const clientX of to) fireEvent.pointerMove(tab(name), { clientX })
  const whileHeld = { drops: !!document.querySelector('[data-slot=drop-indicator]') }
  fireEvent(tab(name), new PointerEvent(end, { bubbles: true }))
  if (end === 'pointerup') fireEvent.click(tab(name), { detail: 1 })
  return whileHeld
}

test('a long press picks a tab up; only a drop in the strip moves it, for good', async () => {
  await show()
  const before = tabs()
  await drag('AI 信源', { holdMs: 400, to: [10], end: 'pointercancel' })
  await drag('AI 信源', { holdMs: 400, to: [10, -5] })
  expect(tabs()).toEqual(before)

  expect(await drag('AI 信源', { holdMs: 400, to: [10] })).toEqual({ drops: true })
  expect(tabs()).toEqual(['AI 信源', '知识库', 'AI 洞察', 'AI 情感', '品牌配置', '定时任务', '浏览器'])
  expect(loadTabOrder()).toEqual(useWorkspaceStore.getState().tabOrder)
  expect([selected(), document.querySelector('[data-slot=drop-indicator]')]).toEqual(['知识库', null])
  fireEvent.click(tab('AI 信源'), { detail: 1 })
  expect(selected()).toBe('知识库')
})

test('a quick drag scrolls the strip and opens no tab', async () => {
  stripWidth = 300
  await show()
  expect(await drag('AI 信源', { holdMs: 0, to: [110] })).toEqual({ drops: false })
  expect([selected(), screen.getByRole('tablist').scrollLeft]).toEqual(['知识库', 150])
  await pass(1000)
  expect(document.querySelector('[data-slot=drop-indicator]')).toBeNull()
})

test('the panel can be maximised and restored, and closes after its animation', async () => {
  await show()
  const panel = () => {
    const { isRightPanelOpen, isRightPanelMaximized } = useWorkspaceStore.getState()
    return { isRightPanelOpen, isRightPanelMaximized }
  }
  press('最大化右侧面板')
  expect(panel()).toEqual({ isRightPanelOpen: true, isRightPanelMaximized: true })
  press('还原右侧面板')
  expect(panel()).toEqual({ isRightPanelOpen: true, isRightPanelMaximized: false })
  press('收起右侧栏')
  expect(panel().isRightPanelOpen).toBe(true)
  await pass(500)
  expect(panel().isRightPanelOpen).toBe(false)

  // Over the whole window it has no room to slide out.
  useWorkspaceStore.setState({ isRightPanelOpen: true })
  press('最大化右侧面板')
  press('收起右侧栏')
  expect(panel()).toEqual({ isRightPanelOpen: false, isRightPanelMaximized: false })
})
