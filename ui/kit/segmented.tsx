import * as ToggleGroup from 'radix-ui/toggle-group'
import { cn } from './cn'
import type { Option } from './select'

/** Lets the user choose one of two to four values that are all visible. */
export const Segmented = <T extends string | number>({
  value,
  onValueChange,
  onReselect,
  options,
  className,
  'aria-label': label,
}: {
  value: T | undefined
  onValueChange: (value: T) => void
  /** Called when the chosen value is pressed again. */
  onReselect?: (value: T) => void
  options: readonly Option<T>[]
  className?: string
  'aria-label': string
}) => (
  <ToggleGroup.Root
    type="single"
    aria-label={label}
    value={String(value)}
    onValueChange={chosen => {
      const option = options.find(option => String(option.value) === chosen)
      if (option) onValueChange(option.value)
      else if (value !== undefined) onReselect?.(value)
    }}
    className={cn('inline-flex h-8 rounded-control bg-elevated p-0.5', className)}
  >
    {options.map(option => (
      <ToggleGroup.Item
        key={option.value}
        value={String(option.value)}
        disabled={option.disabled}
        className={cn(
          'rounded-chip px-3 text-body-sm whitespace-nowrap text-secondary-foreground transition-colors hover:text-foreground disabled:opacity-40',
          'data-[state=on]:bg-card data-[state=on]:font-semibold data-[state=on]:text-foreground data-[state=on]:shadow-button',
        )}
      >
        {option.label}
      </ToggleGroup.Item>
    ))}
  </ToggleGroup.Root>
)
