// @vitest-environment jsdom
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { renderScreen } from '../../testing-screen'
import { PaneLayout } from './pane-layout'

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
