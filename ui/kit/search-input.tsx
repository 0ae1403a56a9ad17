import { Search, X } from 'lucide-react'
import { type ComponentProps, useRef } from 'react'
import { cn } from './cn'
import { Input } from './field'
import { IconButton } from './icon-button'

/** A search field with a cross that empties it. `className` sets its width. */
export function SearchInput({
  className,
  onClear,
  ...props
}: ComponentProps<'input'> & { value: string; placeholder: string; onClear(): void }) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <div className={cn('relative min-w-0', className)}>
      <Search
        aria-hidden
        className="pointer-events-none absolute top-2.25 left-2.5 size-3.5 text-muted-foreground"
      />
      <Input
        ref={input}
        aria-label={props.placeholder}
        className={cn('h-8 pl-7.5 text-body-sm text-ellipsis', props.value ? 'pr-8' : 'pr-1')}
        {...props}
      />
      {props.value && (
        <IconButton
          label="清空搜索"
          size="icon-xs"
          className="absolute top-1 right-1"
          onClick={() => {
            input.current?.focus()
            onClear()
          }}
        >
          <X />
        </IconButton>
      )}
    </div>
  )
}
