type Stop = () => void

/** No event reports changes in what covers a view, so this is polled. */
const checkMs = 250
const samplesPerSide = 3

/** Reports whether the element is visible: in the viewport of a shown window and not hidden by anything opaque. */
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
  const watch = (onEntry: (entry: IntersectionObserverEntry) => void, options?: object) => {
    const observer = new IntersectionObserver(entries => {
      onEntry(entries.at(-1)!)
      update()
    }, options)
    observer.observe(element)
    return observer
  }
  // The engine compares what covers the element only every 100 ms, and never reports a change that no further frame
  // follows. So another observer reports when the element comes into sight.
  const observers = [
    watch(entry => {
      isInSight = entry.isIntersecting
    }),
    watch(
      entry => {
        isFree = (entry as IntersectionObserverEntry & { isVisible: boolean }).isVisible
      },
      { trackVisibility: true, delay: 100 },
    ),
  ]
  document.addEventListener('visibilitychange', update)
  return () => {
    clearTimeout(timer)
    for (const observer of observers) observer.disconnect()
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
  // An element that takes no input is not in the list, but its nearest ancestor is.
  const depth = fromTop.findIndex(other => other.contains(element))
  return depth === -1 || fromTop.slice(0, depth).some(isOpaque)
}

function isOpaque(element: Element): boolean {
  const { backgroundColor, opacity } = getComputedStyle(element)
  return opacity === '1' && !/^rgba|\/|transparent/.test(backgroundColor)
}
