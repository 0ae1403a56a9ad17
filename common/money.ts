import { Decimal } from 'decimal.js'

/** Adds prices exactly and returns the sum with two decimals. A missing price counts as 0. */
export const calculateTotalAmount = (items: readonly { price?: string | number }[]) =>
  Decimal.sum(0, ...items.map(({ price }) => price || 0)).toFixed(2)
