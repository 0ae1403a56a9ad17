import { errorMessage } from '../../common/error-message'
import type { Track, TrackingEvent } from '../../common/usage-events'
import type { EmbeddedPage } from './embedded-page'

type Properties = Record<string, unknown>

/** Runs an operation on the page and reports its outcome and duration. */
export type Measure = <T>(
  event: TrackingEvent,
  operation: () => Promise<T>,
  /** Returns additional properties for the report. It receives no result when the operation failed. */
  describe?: (result?: T, error?: unknown) => Properties,
) => Promise<T>

export const measuresOf =
  (page: EmbeddedPage, track: Track): Measure =>
  async (event, operation, describe = () => ({})) => {
    const startedAt = Date.now()
    const report = (properties: Properties) =>
      track(event, { duration_ms: Date.now() - startedAt, url: page.url || undefined, ...properties })
    try {
      const result = await operation()
      report({ status: 'success', ...describe(result) })
      return result
    } catch (error) {
      report({ status: 'failure', error_message: errorMessage(error), ...describe(undefined, error) })
      throw error
    }
  }
