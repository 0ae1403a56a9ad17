// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { useBrowserViewportStore } from '../../browser/viewport-store'
import { renderScreen } from '../../testing-screen'
import { useWorkspaceStore } from '../../workspace-store'
import { PaneLayout } from './pane-layout'

afterEach(cleanup)

test('in a narrow window the navigation gives way to the chat, and a wider window restores it', () => {
  const container = vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(1024)
  const onCollapseLeft = vi.fn()
  renderScreen(<PaneLayout left="" chat="" right="" isLeftOpen onCollapseLeft={onCollapseLeft} />)
  const divider = screen.getByRole('separator', { name: '调整左侧面板宽度' })
  expect(divider.ariaValueNow).toBe('180')

  fireEvent.keyDown(divider, { key: 'ArrowLeft', shiftKey: true })
  expect(onCollapseLeft).toHaveBeenCalledOnce()

  container.mockReturnValue(1400)
  act(() => void dispatchEvent(new Event('resize')))
  expect(divider.ariaValueNow).toBe('300')
})

test('a narrow window does not replace the width that was chosen for the right panel', () => {
  localStorage.setItem('velmora_right_panel_width', '900')
  const container = vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(1400)
  renderScreen(<PaneLayout left="" chat="" right="" isLeftOpen onCollapseLeft={() => {}} />)
  const [left, right] = screen.getAllByRole('separator')
  expect(right.ariaValueNow).toBe('644')
  fireEvent.keyDown(left, { key: 'ArrowLeft' })

  container.mockReturnValue(1920)
  act(() => void dispatchEvent(new Event('resize')))
  expect([left.ariaValueNow, right.ariaValueNow]).toEqual(['284', '900'])
  expect(localStorage.getItem('velmora_right_panel_width')).toBe('900')
})

test('a dragged divider stays where it is let go, and the embedded page gives way meanwhile', async () => {
  const container = vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(1400)
  localStorage.clear()
  const onCollapseLeft = vi.fn()
  renderScreen(<PaneLayout left="" chat="" right="" isLeftOpen onCollapseLeft={onCollapseLeft} />)
  const [left, right] = screen.getAllByRole('separator')
  const isResizing = () => useBrowserViewportStore.getState().isResizingPanel
  const drag = async (divider: Element, to: number, width: string) => {
    fireEvent.pointerDown(divider, { button: 0, clientX: 300 })
    expect(isResizing()).toBe(true)
    fireEvent.pointerMove(document.body, { clientX: to })
    await waitFor(() => expect(divider.ariaValueNow).toBe(width))
    fireEvent.pointerUp(document.body)
    fireEvent.pointerMove(document.body, { clientX: 0 })
    expect(isResizing()).toBe(false)
  }
  await drag(left, 250, '250')
  await drag(right, 100, '700')
  const kept = [
    localStorage.getItem('velmora_left_panel_width'),
    localStorage.getItem('velmora_right_panel_width'),
  ]
  expect([...kept, left.ariaValueNow]).toEqual(['250', '700', '250'])
  expect(onCollapseLeft).not.toHaveBeenCalled()
  container.mockReturnValue(1399)
  act(() => void dispatchEvent(new Event('resize')))
  expect(right.ariaValueNow).toBe('643')

  fireEvent.pointerDown(left, { button: 0, clientX: 250 })
  fireEvent.pointerMove(document.body, { clientX: 100 })
  await waitFor(() => expect([onCollapseLeft.mock.calls.length, isResizing()]).toEqual([1, false]))
})

test('a window too narrow for three panes shows the right panel over the others', () => {
  vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(768)
  renderScreen(<PaneLayout left="" chat="对话" right="" isLeftOpen onCollapseLeft={() => {}} />)
  expect(screen.getByText('对话').closest('[inert]')).not.toBeNull()
  act(() => useWorkspaceStore.setState({ isRightPanelOpen: false }))
  expect(screen.getByText('对话').closest('[inert]')).toBeNull()
  fireEvent.click(screen.getByRole('button', { name: '展开右侧栏' }))
  expect(useWorkspaceStore.getState().isRightPanelOpen).toBe(true)
})
