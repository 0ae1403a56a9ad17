// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { renderScreen } from '../../testing-screen'

const { OnboardingGuide } = await import('./onboarding-guide')
const { useWorkspaceStore } = await import('../../workspace-store')

afterEach(cleanup)

test('each step of the tour opens what it explains, and the last one ends the tour for good', async () => {
  const onExpandLeftNav = vi.fn()
  const show = () => renderScreen(<OnboardingGuide enabled onExpandLeftNav={onExpandLeftNav} />)
  show()
  await screen.findByText('1 / 8', undefined, { timeout: 10_000 })
  const tabs = []
  for (let step = 2; step <= 8; step++) {
    fireEvent.click(screen.getByText('下一步'))
    screen.getByText(`${step} / 8`)
    tabs.push(useWorkspaceStore.getState().activeTab)
  }
  expect(tabs.slice(1, 5)).toEqual(['knowledge', 'insight', 'brand-config', 'cron'])
  expect(onExpandLeftNav).toHaveBeenCalledOnce()
  fireEvent.click(screen.getByText('开始体验'))
  cleanup()
  vi.useFakeTimers()
  show()
  act(() => void vi.runAllTimers())
  vi.useRealTimers()
  expect(screen.queryByRole('dialog')).toBeNull()
})
