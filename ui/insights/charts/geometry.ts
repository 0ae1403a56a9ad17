export interface Size {
  width: number
  height: number
}

export interface Point {
  x: number
  y: number
}

const MAX_INTERVALS = 5
const MIN_INTERVALS = 3

/** Returns four to six round, evenly spaced axis values that enclose all given values. */
export function roundTicks(values: readonly number[], allowDecimals: boolean): number[] {
  let [min, max] = [Math.min(...values), Math.max(...values)]
  // An axis centred on a constant value would reach impossible values such as 102%.
  if (min === max) [min, max] = [0, max || 4]
  const magnitude = 10 ** Math.floor(Math.log10((max - min) / MAX_INTERVALS))
  const step =
    [1, 2, 2.5, 5, 10, 20]
      .map(factor => factor * magnitude)
      .filter(step => allowDecimals || Number.isInteger(step))
      .find(step => Math.ceil(max / step) - Math.floor(min / step) <= MAX_INTERVALS) ?? 1
  const first = Math.floor(min / step)
  const intervals = Math.max(MIN_INTERVALS, Math.ceil(max / step) - first)
  return Array.from({ length: intervals + 1 }, (_, index) => Number(((first + index) * step).toPrecision(12)))
}

/** Returns a function that maps the range `from` to `to` onto the range `start` to `end`. */
export const linearScale = (from: number, to: number, start: number, end: number) => (value: number) =>
  from === to ? (start + end) / 2 : start + ((value - from) / (to - from)) * (end - start)

/** Returns the SVG path of a smooth curve through the points. It never overshoots between two of them. */
export function monotonePath(points: readonly Point[]): string {
  const slopes = points.slice(1).map(({ x, y }, index) => (y - points[index].y) / (x - points[index].x))
  const tangents = points.map((_, index) => {
    const before = slopes[index - 1] ?? slopes[index]
    const after = slopes[index] ?? before
    // The harmonic mean is at most twice the smaller slope, which keeps the curve between its points.
    return before * after > 0 ? (2 * before * after) / (before + after) : 0
  })
  const segments = points.map(({ x, y }, index) => {
    if (index === 0) return `M${x},${y}`
    const from = points[index - 1]
    const third = (x - from.x) / 3
    return `C${from.x + third},${from.y + third * tangents[index - 1]} ${x - third},${y - third * tangents[index]} ${x},${y}`
  })
  return segments.join('')
}
