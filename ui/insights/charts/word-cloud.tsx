import { memo, useDeferredValue, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { text } from '../../texts'
import { ChartFrame, formatPercent } from './chart-parts'
import { type CloudWord, layOutCloud } from './cloud-layout'

const t = text('workspace')

/** Words sized by their weight, which is a percentage. Callers memoize `words` and pass them heaviest first. */
export const WordCloud = memo(function WordCloud({
  words,
  ...frame
}: {
  words: CloudWord[]
  label: string
  loading: boolean
  emptyText?: string
}) {
  const table = {
    columns: [t('bi.tableHeader.name'), t('bi.tableHeader.share')],
    rows: words.map(({ word, weight }) => [word, formatPercent(weight)]),
  }
  return (
    <ChartFrame table={table} {...frame}>
      <PlacedWords words={words} />
    </ChartFrame>
  )
})

function PlacedWords({ words }: { words: CloudWord[] }) {
  const box = useRef<HTMLDivElement>(null)
  const [size, setSize] = useState({ width: 0, height: 0 })
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([{ contentRect }]) => setSize(contentRect))
    observer.observe(box.current!)
    return () => observer.disconnect()
  }, [])

  // Deferred, so that dragging the panel's edge stays smooth.
  const { width, height } = useDeferredValue(size)
  const placed = useMemo(() => (width ? layOutCloud(words, { width, height }) : []), [words, width, height])
  return (
    <div ref={box} className="relative size-full overflow-hidden">
      {placed.map(({ word, color, fontSize, x, y }) => (
        <span
          key={word}
          className="absolute top-1/2 left-1/2 -translate-1/2 leading-none font-semibold whitespace-nowrap"
          style={{ color, fontSize, marginLeft: x, marginTop: y }}
        >
          {word}
        </span>
      ))}
    </div>
  )
}
