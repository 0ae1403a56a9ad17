import type { ReactNode } from 'react'
import { cn } from './cn'
import { Skeleton } from './placeholders'

/** One figure with its name. With `onSelect` it can be chosen, as the figure that a chart shows. */
export function MetricCard({
  value,
  label,
  selected = false,
  loading = false,
  onSelect,
  className,
}: {
  value: ReactNode
  label: ReactNode
  selected?: boolean
  loading?: boolean
  onSelect?: () => void
  className?: string
}) {
  const Element = onSelect ? 'button' : 'div'
  return (
    <Element
      {...(onSelect && { type: 'button', onClick: onSelect, 'aria-pressed': selected })}
      className={cn(
        '@container flex flex-col items-center justify-center rounded-card border border-border bg-card px-3 py-3 transition-colors',
        onSelect && !selected && 'hover:bg-surface',
        selected && 'border-primary bg-primary-soft',
        className,
      )}
    >
      <span className="flex h-9 items-center text-display @min-[160px]:h-9.5 @min-[160px]:text-brand-amount">
        {loading ? <Skeleton className="h-5 w-16" /> : value}
      </span>
      <span className="flex items-center gap-1 text-body-sm text-secondary-foreground">{label}</span>
    </Element>
  )
}
