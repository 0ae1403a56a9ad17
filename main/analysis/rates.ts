/**
 * A quotient of whole numbers with one decimal, halves going up; 0 when there is nothing to divide by. Rounding after
 * the one division keeps 23 of 80 at 28.8 %: 28.75 as a percentage of its own comes out a hair below.
 */
export const ratio = (dividend: number, divisor: number) =>
  divisor ? Math.floor((dividend * 10) / divisor + 0.5) / 10 : 0

export const percentage = (part: number, whole: number) => ratio(part * 100, whole)

/** From 0, nothing but blame, to 10; as much praise as blame gives 5. */
export const emotionalScore = (positive: number, negative: number, total: number) =>
  ratio(5 * (total + positive - negative), total)
