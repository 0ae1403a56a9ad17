import type { ReactNode } from 'react'
import { cn } from './cn'

interface ChartEntry {
  name: string
  /** A colour value, such as `var(--color-chart-1)`. */
  color: string
  value?: ReactNode
}

/** The tooltip that a chart shows beside the hovered point. */
export const ChartTooltip = ({ title, entries }: { title: ReactNode; entries: readonly ChartEntry[] }) => (
  <div className="min-w-32 rounded-card border border-border bg-popover px-3 py-2 text-caption shadow-menu">
    <p className="text-muted-foreground">{title}</p>
    {entries.map(entry => (
      <p key={entry.name} className="mt-0.5 flex items-center">
        <span className="size-2 rounded-full" style={{ background: entry.color }} />
        <span className="ml-1.5">{entry.name}</span>
        <span className="ml-auto pl-4 font-semibold">{entry.value}</span>
      </p>
    ))}
  </div>
)

/** Lists the names of the series, marked with dots for lines and squares for bars. */
export const ChartLegend = ({
  entries,
  shape = 'dot',
  className,
}: {
  entries: readonly ChartEntry[]
  shape?: 'dot' | 'square'
  className?: string
}) => (
  <ul className={cn('flex flex-wrap gap-x-3.5 gap-y-1 text-caption text-secondary-foreground', className)}>
    {entries.map(entry => (
      <li key={entry.name} className="flex items-center gap-1.5">
        <span
          className={cn('size-2', shape === 'dot' ? 'rounded-full' : 'rounded-[2px]')}
          style={{ background: entry.color }}
        />
        {entry.name}
      </li>
    ))}
  </ul>
)
