import { untilAborted } from '../../common/until-aborted'

const DEADLINE_MS = 5000

/** Rejects when the operation exceeds its timeout. */
export function inTime<T>(
  operation: (signal: AbortSignal) => Promise<T>,
  deadlineMs = DEADLINE_MS,
): Promise<T> {
  const signal = AbortSignal.timeout(deadlineMs)
  return untilAborted(operation(signal), signal)
}
