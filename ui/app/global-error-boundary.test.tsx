// @vitest-environment jsdom
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { fakeMain } from '../testing-bridge'

const { GlobalErrorBoundary } = await import('./global-error-boundary')

test('the page reloads itself when the main process cannot reload it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const reload = vi.fn()
  vi.stubGlobal('location', { reload })
  fakeMain.handle({
    'app:reloadWindow': () => {
      throw new AppError('internal', 'The window does not answer')
    },
  })
  const Broken = () => {
    throw new Error('broken')
  }
  render(
    <GlobalErrorBoundary>
      <Broken />
    </GlobalErrorBoundary>,
  )
  fireEvent.click(screen.getByText('重新加载'))
  await waitFor(() => expect(reload).toHaveBeenCalledOnce())
})
