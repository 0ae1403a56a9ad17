import { allElements } from './_components'

export interface ScrollResult {
  /** True when any element scrolled. */
  scrolled: boolean
  direction: string
  amount: number
  /** The first 10 boxes, in the order in which they were scrolled. */
  results: ScrolledBox[]
}

interface ScrolledBox {
  target: 'root' | 'container' | 'body'
  details: {
    beforeY: number
    afterY: number
    beforeX: number
    afterX: number
    maxY: number
    tag: string
    id: string
    className: string
  }
}

const REPORTED_BOXES = 10
/** Because of rounding, some elements appear to be scrollable by a few pixels. */
const TOLERANCE = 5
const FRAME_LIMIT_MS = 1000

/**
 * Scrolls every scrollable element. Pages with inner lists or hidden duplicate containers reveal more content only
 * that way.
 */
export default async function scroll({
  direction,
  amount,
}: {
  direction: string
  amount: number
}): Promise<ScrollResult> {
  const step = direction === 'down' ? amount : -amount
  const root = document.scrollingElement ?? document.documentElement ?? document.body
  const results: ScrolledBox[] = []
  if (root.scrollHeight > root.clientHeight) results.push(scrollBox(root, step, 'root'))
  for (const element of allElements())
    if (element !== root && isContainer(element)) results.push(scrollBox(element, step, 'container'))
  if (document.body && document.body !== root) results.push(scrollBox(document.body, step, 'body'))
  await nextFrame()
  return {
    scrolled: results.some(({ details }) => details.afterY !== details.beforeY),
    direction,
    amount,
    results: results.slice(0, REPORTED_BOXES),
  }
}

/** Pages that draw only what is in view do so in this frame. Hidden pages get none. */
const nextFrame = () =>
  new Promise(resolve => {
    requestAnimationFrame(resolve)
    setTimeout(resolve, FRAME_LIMIT_MS)
  })

function isContainer(element: Element) {
  const { scrollHeight, clientHeight, scrollWidth, clientWidth } = element
  if (scrollHeight - clientHeight <= TOLERANCE && scrollWidth - clientWidth <= TOLERANCE) return false
  const { overflowX, overflowY } = getComputedStyle(element)
  return [overflowX, overflowY].some(overflow => overflow === 'auto' || overflow === 'scroll')
}

function scrollBox(element: Element, step: number, target: ScrolledBox['target']): ScrolledBox {
  const { scrollTop: beforeY, scrollLeft: beforeX, scrollHeight, clientHeight } = element
  const maxY = scrollHeight - clientHeight
  const reachesEnd = Math.abs(step) >= maxY
  const top = !reachesEnd ? beforeY + step : step > 0 ? scrollHeight : 0
  element.scrollTo({ top, behavior: 'instant' })
  return {
    target,
    details: {
      beforeY,
      afterY: element.scrollTop,
      beforeX,
      afterX: element.scrollLeft,
      maxY,
      tag: element.tagName,
      id: element.id,
      className: element.classList[0] ?? '',
    },
  }
}
