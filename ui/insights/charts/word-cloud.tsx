import { memo, useDeferredValue, useMemo } from 'react'
import { text } from '../../texts'
import { ChartFrame, formatPercent } from './chart-parts'
import { type CloudWord, layOutCloud } from './cloud-layout'
import type { Size } from './geometry'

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
      {size => <PlacedWords words={words} size={size} />}
    </ChartFrame>
  )
})

function PlacedWords({ words, size }: { words: CloudWord[]; size: Size }) {
  // Deferred, so that dragging the panel's edge stays smooth.
  const area = useDeferredValue(size)
  const placed = useMemo(() => layOutCloud(words, area), [words, area])
  return (
    <div className="relative size-full overflow-hidden">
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
