import { QueryClientProvider } from '@tanstack/react-query'
import { type RenderOptions, render } from '@testing-library/react'
import type { ReactNode } from 'react'
import { TooltipProvider } from './kit/tooltip'
import { createQueryClient } from './requests/query-client'

// jsdom has no layout and therefore no ResizeObserver.
globalThis.ResizeObserver = class {
  observe() {}
  unobserve() {}
  disconnect() {}
}

/** Renders a screen for a test, with a new query client and the tooltip provider. `rerender` keeps both. */
export function renderScreen(screen: ReactNode, options?: Pick<RenderOptions, 'reactStrictMode'>) {
  const client = createQueryClient()
  return render(screen, {
    ...options,
    wrapper: ({ children }) => (
      <QueryClientProvider client={client}>
        <TooltipProvider>{children}</TooltipProvider>
      </QueryClientProvider>
    ),
  })
}
