const DEADLINE_MS = 5000

/** Rejects when the operation exceeds its timeout. */
export function inTime<T>(
  operation: (signal: AbortSignal) => Promise<T>,
  deadlineMs = DEADLINE_MS,
): Promise<T> {
  const signal = AbortSignal.timeout(deadlineMs)
  const late = new Promise<never>((_, reject) =>
    signal.addEventListener('abort', () => reject(signal.reason), { once: true }),
  )
  return Promise.race([operation(signal), late])
}
