/**
 * Divides two integers and rounds half up to one decimal; returns 0 for a zero divisor. A single division keeps 23 of
 * 80 at 28.8%, whereas computing the percentage first gives slightly less than 28.75.
 */
const ratio = (dividend: number, divisor: number) =>
  divisor ? Math.floor((dividend * 10) / divisor + 0.5) / 10 : 0

export const percentage = (part: number, whole: number) => ratio(part * 100, whole)

/** The score ranges from 0 (all negative) to 10 (all positive). Equal positive and negative counts give 5. */
export const emotionalScore = (positive: number, negative: number, total: number) =>
  ratio(5 * (total + positive - negative), total)
