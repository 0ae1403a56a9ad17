import * as Base from 'radix-ui/switch'
import type { ComponentProps } from 'react'
import { cn } from './cn'

/** An on/off switch whose change takes effect immediately. */
export const Switch = ({ className, ...props }: ComponentProps<typeof Base.Root>) => (
  <Base.Root
    data-slot="switch"
    className={cn(
      'inline-flex h-5 w-9 shrink-0 rounded-full bg-border-strong p-0.5 transition-colors',
      'data-[state=checked]:bg-primary disabled:cursor-not-allowed disabled:opacity-40',
      className,
    )}
    {...props}
  >
    <Base.Thumb className="size-4 rounded-full bg-white transition-transform data-[state=checked]:translate-x-4 dark:data-[state=checked]:bg-primary-foreground" />
  </Base.Root>
)
