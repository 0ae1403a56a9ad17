// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { fakeMain } from '../../testing-bridge'
import { readScreen, renderScreen } from '../../testing-screen'
import type { NavContent } from '../left-nav/left-nav'

const { OnboardingGuide } = await import('./onboarding-guide')
const { Composer } = await import('../../chat/composer/composer')
const { OpportunitySection } = await import('../left-nav/opportunity-section')
const { TabBar } = await import('../right-panel/tab-bar')
const { useWorkspaceStore } = await import('../../workspace-store')

afterEach(cleanup)

/** jsdom has no layout. Here every control stands to the right of the one before it. */
function layOutInOneRow() {
  const controls = () => [...document.querySelectorAll('main button, main [role=textbox]')]
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    const places = controls().flatMap((control, place) => (this.contains(control) ? place : []))
    return { left: places[0] * 100, right: places.at(-1)! * 100 + 100, top: 0, bottom: 100 } as DOMRect
  })
  /** Returns the names of the controls that the tour leaves bright. */
  return () => {
    const spotlight = document.querySelector<HTMLElement>('[data-slot=spotlight]')
    if (!spotlight) return []
    const left = Number.parseInt(spotlight.style.left, 10)
    const right = left + Number.parseInt(spotlight.style.width, 10)
    return controls()
      .filter((_, place) => place * 100 >= left && place * 100 + 100 <= right)
      .map(control => control.ariaLabel ?? control.textContent)
  }
}

test('each step of the tour opens and lights up what it explains, and the last one ends it for good', async () => {
  fakeMain.handle({ 'knowledge:getTree': () => [] })
  const content = { opportunities: [], chats: [] } as unknown as NavContent
  const litControls = layOutInOneRow()
  const onExpandLeftNav = vi.fn()
  const show = () =>
    renderScreen(
      <>
        <main>
          <OpportunitySection type="opportunity" {...content} />
          <OpportunitySection type="risk" {...content} />
          <Composer onSend={() => {}} isSending={false} />
          <TabBar onCollapse={() => {}} />
        </main>
        <OnboardingGuide enabled onExpandLeftNav={onExpandLeftNav} />
      </>,
    )
  show()
  await screen.findByText('1 / 8', undefined, { timeout: 10_000 })
  expect(readScreen(screen.getByRole('dialog'))).toEqual([
    '1 / 8 [跳过引导]',
    '让品牌在 AI 搜索中被看见',
    'Sorvent是你的品牌 GEO 助手，帮你诊断 GEO 表现、生成优化文章、管理品牌知识库。',
    '[上一步 disabled] [跳过引导] [下一步]',
  ])
  const steps: [title: string, tab: string, lit: string[]][] = [
    ['从这里向 Agent 提问', 'knowledge', ['消息输入框', '引用', '指令', '发送']],
    ['让回答基于品牌真实资料', 'knowledge', ['知识库']],
    ['追踪品牌在 AI 中的表现', 'insight', ['AI 洞察', 'AI 信源', 'AI 情感']],
    ['校准品牌基础信息', 'brand-config', ['品牌配置']],
    ['让 Agent 持续跟踪', 'cron', ['定时任务']],
    ['跟进 AI 发现的机会与风险', 'cron', ['机会', '风险']],
    ['完成品牌初始化并开启首次追踪', 'cron', []],
  ]
  for (const [index, [title, tab, lit]] of steps.entries()) {
    useWorkspaceStore.setState({ isRightPanelMaximized: true, isRightPanelOpen: false })
    fireEvent.click(screen.getByText('下一步'))
    screen.getByText(`${index + 2} / 8`)
    expect(readScreen(screen.getByRole('dialog'))[1]).toBe(title)
    await waitFor(() => expect([index, litControls()]).toEqual([index, lit]))
    expect(useWorkspaceStore.getState().activeTab).toBe(tab)
    // The light follows its controls when they move.
    document.querySelector('main')!.prepend(document.createElement('button'))
    await waitFor(() => expect([index, litControls()]).toEqual([index, lit]))
  }
  expect(onExpandLeftNav).toHaveBeenCalledOnce()
  fireEvent.click(screen.getByText('上一步'))
  screen.getByText('7 / 8')
  fireEvent.click(screen.getByText('下一步'))
  fireEvent.click(screen.getByText('开始体验'))
  await waitFor(() => expect(document.activeElement?.ariaLabel).toBe('消息输入框'))
  cleanup()
  vi.useFakeTimers()
  show()
  act(() => void vi.runOnlyPendingTimers())
  vi.useRealTimers()
  expect(screen.queryByRole('dialog')).toBeNull()
})
