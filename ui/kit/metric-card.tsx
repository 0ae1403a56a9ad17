import { CircleQuestionMark } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { cn } from './cn'
import { Skeleton } from './placeholders'
import { Hint } from './tooltip'

/** Shows one metric with its name. With `onSelect` it can be selected as the metric that a chart shows. */
export function MetricCard({
  value,
  label,
  explanation,
  selected = false,
  loading = false,
  onSelect,
  className,
}: {
  value: ReactNode
  label: ReactNode
  /** Explains the metric. It is shown on a question mark after the name. */
  explanation?: string
  selected?: boolean
  loading?: boolean
  onSelect?: () => void
  className?: string
}) {
  const id = useId()
  return (
    <div
      className={cn(
        '@container relative flex flex-col items-center justify-center rounded-card border border-border bg-card p-3 transition-colors',
        onSelect && 'has-[>button:hover]:bg-surface',
        selected && 'border-primary bg-primary-soft has-[>button:hover]:bg-primary-soft',
        className,
      )}
    >
      {onSelect && (
        // Covers the whole card beneath the question mark, because buttons cannot be nested.
        <button
          type="button"
          aria-labelledby={id}
          aria-pressed={selected}
          className="absolute inset-0 rounded-[inherit]"
          onClick={onSelect}
        />
      )}
      <span className="flex h-9 items-center text-display @min-[160px]:h-9.5 @min-[160px]:text-brand-amount">
        {loading ? <Skeleton className="h-5 w-16" /> : value}
      </span>
      <span className="flex items-center gap-1 text-body-sm whitespace-nowrap text-secondary-foreground">
        <span id={id}>{label}</span>
        {explanation && (
          <Hint text={explanation}>
            <button type="button" aria-label={explanation} className="relative rounded-full">
              <CircleQuestionMark className="size-3.5" />
            </button>
          </Hint>
        )}
      </span>
    </div>
  )
}
