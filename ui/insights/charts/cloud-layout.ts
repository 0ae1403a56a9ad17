import type { Point, Size } from './geometry'

export interface CloudWord {
  word: string
  weight: number
  color: string
}

/** `x` and `y` are the distance of the box's centre from the centre of the cloud. */
type Box = Point & Size

type PlacedWord = CloudWord & Box & { fontSize: number }

const MIN_FONT_SIZE = 12
const MAX_FONT_SIZE = 32
const MAX_WORDS = 100
/** The share of the area that words can take before they stop fitting. */
const MAX_COVERAGE = 0.7
const GRID_STEP = 6

/** Returns each weight's position between the smallest (0) and the largest (1). Equal weights all give 1. */
export function relativeWeights(words: readonly { weight: number }[]) {
  const weights = words.map(({ weight }) => weight)
  const [min, max] = [Math.min(...weights), Math.max(...weights)]
  return weights.map(weight => (min === max ? 1 : (weight - min) / (max - min)))
}

/**
 * Places the words, which come heaviest first, from the centre outwards. The layout depends on nothing but the
 * arguments. Words for which no room is left are omitted.
 */
export function layOutCloud(words: readonly CloudWord[], area: Size): PlacedWord[] {
  const sized = sizeWords(words.slice(0, MAX_WORDS), area)
  const smallest = {
    width: Math.min(...sized.map(({ width }) => width)),
    height: Math.min(...sized.map(({ height }) => height)),
  }
  let spots = spotsFromCentre(area).filter(spot => liesInside(spot, smallest, area))
  const placed: Box[] = []
  return sized.flatMap(word => {
    const spot = spots.find(
      spot => liesInside(spot, word, area) && !placed.some(other => overlaps(spot, word, other)),
    )
    if (!spot) return []
    const box = { x: spot.x, y: spot.y, width: word.width, height: word.height }
    placed.push(box)
    // Dropping the spots that not even the smallest word can take any more keeps the searches short.
    spots = spots.filter(spot => !overlaps(spot, smallest, box))
    return [{ ...word, ...box }]
  })
}

const liesInside = ({ x, y }: Point, size: Size, area: Size) =>
  2 * Math.abs(x) + size.width <= area.width && 2 * Math.abs(y) + size.height <= area.height

const overlaps = ({ x, y }: Point, size: Size, other: Box) =>
  2 * Math.abs(y - other.y) < size.height + other.height &&
  2 * Math.abs(x - other.x) < size.width + other.width

/** Gives each word its font size and box. A crowded cloud gets smaller type and narrower gaps. */
function sizeWords(words: readonly CloudWord[], area: Size) {
  const shares = relativeWeights(words)
  const widths = words.map(({ word }) => widthInEm(word))
  for (let largest = MAX_FONT_SIZE; ; largest -= 2) {
    const gap = largest / 2 - 6
    const sized = words.map((word, index) => {
      const wanted = MIN_FONT_SIZE + (largest - MIN_FONT_SIZE) * shares[index]
      const fontSize = Math.max(
        MIN_FONT_SIZE,
        Math.floor(Math.min(wanted, (area.width - 2 * gap) / widths[index])),
      )
      const width = Math.min(area.width, fontSize * widths[index] + 2 * gap)
      return { ...word, fontSize, width, height: fontSize + gap }
    })
    const covered = sum(sized.map(({ width, height }) => width * height))
    if (covered <= MAX_COVERAGE * area.width * area.height || largest <= 20) return sized
  }
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0)

/** An estimate that errs on the wide side. Measuring would make the layout depend on which fonts have loaded. */
const widthInEm = (word: string) =>
  sum(
    Array.from(word, character =>
      /[^ -~]|[mwMW@%]/.test(character) ? 1 : /[A-Z]/.test(character) ? 0.75 : 0.62,
    ),
  )

/** Returns the points of a grid, ordered along growing ellipses that have the proportions of the area. */
function spotsFromCentre({ width, height }: Size) {
  const spots = []
  const [columns, rows] = [width, height].map(length => Math.floor(length / 2 / GRID_STEP))
  for (let row = -rows; row <= rows; row++)
    for (let column = -columns; column <= columns; column++)
      spots.push({
        x: column * GRID_STEP,
        y: row * GRID_STEP,
        distance: (column / width) ** 2 + (row / height) ** 2,
      })
  return spots.sort((a, b) => a.distance - b.distance)
}
