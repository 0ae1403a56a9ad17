import { QueryClient } from '@tanstack/react-query'

/**
 * Creates the client through which the page loads its data. Query keys are `[area, brandId, ...filters]`, so a late
 * reply cannot show under another brand or filter.
 */
export const createQueryClient = () =>
  new QueryClient({
    defaultOptions: {
      queries: {
        // Requests to the main process must not pause while the computer is offline.
        networkMode: 'always',
        // Every failed attempt would show its own toast.
        retry: false,
        refetchOnWindowFocus: false,
        gcTime: 0,
      },
      mutations: { networkMode: 'always' },
    },
  })
