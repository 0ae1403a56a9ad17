import { errorMessage } from '../../common/error-message'
import { tracker } from '../usage/tracker'

type EventName = Parameters<typeof tracker.track>[0]
type Properties = Record<string, unknown>

export function describeFailure(error: unknown) {
  const { code, name } = (error ?? {}) as { code?: string; name?: string }
  return { error_code: code ?? name ?? 'unknown', error_message: errorMessage(error) }
}

/** Waits for a save and records its outcome as a usage event. A failure is rethrown. */
export async function trackSave(event: EventName, properties: Properties, saving: Promise<void>) {
  try {
    await saving
    tracker.track(event, { ...properties, status: 'success' })
  } catch (error) {
    tracker.track(event, { ...properties, status: 'failure', ...describeFailure(error) })
    throw error
  }
}

export const actionType = (storedId: string | undefined) => (storedId ? 'update' : 'create')
