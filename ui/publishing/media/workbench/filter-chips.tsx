import { ChevronDown } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { Button } from '../../../kit/button'
import { Checkbox } from '../../../kit/checkbox'
import { cn } from '../../../kit/cn'
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover'
import { text } from '../../../texts'

const t = text('workspace')

export const rowStyles =
  'flex h-8 w-full shrink-0 items-center gap-2 rounded-chip px-2 hover:bg-surface dark:hover:bg-elevated'

/** A button of the filter bar with the panel that it opens. */
export const FilterChip = ({
  label,
  isSet,
  heading,
  action,
  children,
  ...popover
}: ComponentProps<typeof Popover> & {
  label: ReactNode
  isSet: boolean
  heading: string
  action: ReactNode
}) => (
  <Popover {...popover}>
    <PopoverTrigger
      render={
        <Button
          variant="outline"
          size="sm"
          className={cn(
            'text-body-sm',
            isSet && 'border-primary bg-primary-soft text-primary hover:bg-primary-soft',
          )}
        >
          {label}
          <ChevronDown />
        </Button>
      }
    />
    <PopoverContent
      aria-label={heading}
      className="flex max-h-[min(400px,var(--radix-popover-content-available-height))] w-60 flex-col p-1.5"
      // The dialog's scroll lock would swallow the wheel, because the panel lies outside the dialog.
      onWheel={event => event.stopPropagation()}
    >
      <div className="flex h-8 shrink-0 items-center justify-between pl-2 font-semibold">
        {heading}
        {action}
      </div>
      {children}
    </PopoverContent>
  </Popover>
)

/** A filter of which several values can be chosen. */
export const MultiFilterChip = ({
  label,
  heading,
  count,
  onClear,
  children,
}: {
  label: string
  heading: string
  count: number
  onClear(): void
  children: ReactNode
}) => (
  <FilterChip
    isSet={count > 0}
    label={
      <>
        {label}
        {count > 0 && (
          <span className="min-w-4 rounded-full bg-primary px-1 text-[11px] leading-4 font-semibold text-primary-foreground">
            {count}
          </span>
        )}
      </>
    }
    heading={count ? `${heading}（${t('mediaDelivery.filter.selectedCount', { count })}）` : heading}
    action={
      count > 0 && (
        <Button variant="ghost" size="xs" onClick={onClear}>
          {t('mediaDelivery.filter.clearSelection')}
        </Button>
      )
    }
  >
    {children}
  </FilterChip>
)

export function CheckRow({
  checked,
  onToggle,
  children,
}: {
  checked: boolean
  onToggle(): void
  children: ReactNode
}) {
  const id = useId()
  return (
    <label htmlFor={id} className={rowStyles}>
      <Checkbox id={id} checked={checked} onCheckedChange={onToggle} />
      {children}
    </label>
  )
}
