import { Check, ChevronDown } from 'lucide-react'
import * as Base from 'radix-ui/select'
import { type KeyboardEvent, type ReactNode, useRef } from 'react'
import { cn } from './cn'
import { useField } from './field'
import { floatingItemStyles, floatingStyles } from './floating'

export interface Option<T> {
  value: T
  label: ReactNode
  disabled?: boolean
}

export function Select<T extends string | number>({
  value,
  onValueChange,
  options,
  placeholder,
  disabled,
  onOpenChange,
  className,
  'aria-label': label,
}: {
  value: T | undefined
  onValueChange: (value: T) => void
  options: readonly Option<T>[]
  placeholder?: string
  disabled?: boolean
  onOpenChange?: (open: boolean) => void
  className?: string
  'aria-label'?: string
}) {
  const { required, ...field } = useField()
  const findTypedNumber = useTypedNumber(options)
  return (
    <Base.Root
      required={required}
      value={value === undefined ? '' : String(value)}
      onValueChange={chosen => {
        const option = options.find(option => String(option.value) === chosen)
        if (option) onValueChange(option.value)
      }}
      onOpenChange={onOpenChange}
      disabled={disabled}
    >
      <Base.Trigger
        data-slot="select"
        aria-label={label}
        {...field}
        onKeyDown={event => {
          const index = findTypedNumber(event)
          if (index >= 0) onValueChange(options[index].value)
        }}
        className={cn(
          'inline-flex h-8 min-w-0 items-center justify-between gap-2 rounded-control border border-border bg-card px-2.5 text-body-sm whitespace-nowrap transition-colors',
          'hover:bg-surface disabled:pointer-events-none disabled:opacity-40 data-placeholder:text-muted-foreground',
          'aria-invalid:border-destructive [&>span]:truncate',
          className,
        )}
      >
        <Base.Value placeholder={placeholder} />
        <Base.Icon asChild>
          <ChevronDown className="size-3.5 shrink-0 text-muted-foreground" />
        </Base.Icon>
      </Base.Trigger>
      <Base.Portal>
        <Base.Content
          position="popper"
          sideOffset={4}
          collisionPadding={8}
          onKeyDown={event => {
            const index = findTypedNumber(event)
            event.currentTarget.querySelectorAll<HTMLElement>('[role=option]')[index]?.focus()
          }}
          className={cn(
            floatingStyles,
            'max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) overflow-hidden',
          )}
        >
          <Base.Viewport className="max-h-80 p-1">
            {options.map(option => (
              <Base.Item
                key={option.value}
                value={String(option.value)}
                disabled={option.disabled}
                className={cn(floatingItemStyles, 'justify-between')}
              >
                <Base.ItemText>{option.label}</Base.ItemText>
                <Base.ItemIndicator>
                  <Check className="text-primary!" />
                </Base.ItemIndicator>
              </Base.Item>
            ))}
          </Base.Viewport>
        </Base.Content>
      </Base.Portal>
    </Base.Root>
  )
}

/**
 * Finds the option with the number that the user types. The list by itself would answer "22" with 21, because it takes
 * a repeated key as a request for the next match.
 */
function useTypedNumber(options: readonly Option<string | number>[]) {
  const typed = useRef({ digits: '', at: 0 })
  return (event: KeyboardEvent) => {
    if (!/^\d$/.test(event.key)) return -1
    const { digits, at } = typed.current
    const indexOf = (digits: string) => options.findIndex(({ value }) => Number(value) === Number(digits))
    const both = event.timeStamp - at < 1000 ? digits + event.key : event.key
    typed.current = { digits: indexOf(both) < 0 ? event.key : both, at: event.timeStamp }
    const index = indexOf(typed.current.digits)
    if (index >= 0) event.preventDefault()
    return index
  }
}
