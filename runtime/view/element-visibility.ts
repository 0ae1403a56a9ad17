type Stop = () => void

/** Nothing tells how much of a partly covered view can be seen. */
const checkMs = 250
const samplesPerSide = 3

/** Tells whether anybody can see the element: it is in sight, the window is shown, and nothing opaque lies over it. */
export function watchVisibility(element: HTMLElement, onChange: (isSeen: boolean) => void): Stop {
  let isSeen = false
  let isInSight = false
  let isFree = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const update = () => {
    clearTimeout(timer)
    const isShown = isInSight && document.visibilityState === 'visible'
    if (isShown && !isFree) timer = setTimeout(update, checkMs)
    const isSeenNow = isShown && (isFree || !isCovered(element))
    if (isSeen === isSeenNow) return
    isSeen = isSeenNow
    onChange(isSeen)
  }
  const observer = new IntersectionObserver(
    entries => {
      const entry = entries.at(-1)! as IntersectionObserverEntry & { isVisible: boolean }
      isInSight = entry.isIntersecting
      isFree = entry.isVisible
      update()
    },
    { trackVisibility: true, delay: 100 } as IntersectionObserverInit,
  )
  observer.observe(element)
  document.addEventListener('visibilitychange', update)
  return () => {
    clearTimeout(timer)
    observer.disconnect()
    document.removeEventListener('visibilitychange', update)
  }
}

function isCovered(element: HTMLElement): boolean {
  const { left, top, width, height } = element.getBoundingClientRect()
  const steps = Array.from({ length: samplesPerSide }, (_, i) => (i + 0.5) / samplesPerSide)
  return steps.every(x => steps.every(y => isCoveredAt(element, left + x * width, top + y * height)))
}

function isCoveredAt(element: HTMLElement, x: number, y: number): boolean {
  const fromTop = document.elementsFromPoint(x, y)
  const depth = fromTop.indexOf(element)
  // An element that takes no pointer is not found: it lies under all others, or they are transparent.
  const above = depth === -1 ? fromTop.filter(other => !other.contains(element)) : fromTop.slice(0, depth)
  return fromTop.length === 0 || above.some(isOpaque)
}

function isOpaque(element: Element): boolean {
  const { backgroundColor, opacity } = getComputedStyle(element)
  return opacity === '1' && !/^rgba|\/|transparent/.test(backgroundColor)
}
