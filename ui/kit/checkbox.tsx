import { Check } from 'lucide-react'
import * as Base from 'radix-ui/checkbox'
import type { ComponentProps } from 'react'
import { cn } from './cn'

export const Checkbox = ({ className, ...props }: ComponentProps<typeof Base.Root>) => (
  <Base.Root
    data-slot="checkbox"
    className={cn(
      'flex size-4 shrink-0 items-center justify-center rounded-[4px] border border-border-strong bg-card text-primary-foreground transition-colors',
      'data-[state=checked]:border-primary data-[state=checked]:bg-primary',
      'disabled:cursor-not-allowed disabled:opacity-50',
      className,
    )}
    {...props}
  >
    <Base.Indicator>
      <Check className="size-3 stroke-3" />
    </Base.Indicator>
  </Base.Root>
)
