import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../kit/cn'

/** A row of the navigation. `aria-current` highlights it, and it shows its hover state along with its `group`. */
export const rowStyles = cn(
  'flex h-8 w-full shrink-0 items-center gap-2 rounded-control px-2.5 text-left text-body-sm text-secondary-foreground -outline-offset-2 transition-colors',
  'group-hover:bg-foreground/5 hover:bg-foreground/5 disabled:pointer-events-none disabled:opacity-40',
  'aria-[current=true]:bg-card aria-[current=true]:font-semibold aria-[current=true]:text-foreground aria-[current=true]:shadow-button aria-[current=true]:[&>svg]:text-primary dark:aria-[current=true]:bg-elevated',
  '[&>svg]:size-3.5 [&>svg]:shrink-0',
)

/** Shows at the right end of a `group` while the pointer is over it or the keyboard focus is inside it. */
export const RowActions = ({ children }: { children: ReactNode }) => (
  <div className="absolute inset-y-0 right-1 flex items-center opacity-0 transition-opacity group-hover:opacity-100 group-has-focus-visible:opacity-100">
    {children}
  </div>
)

/** Uses the native tooltip, because a long list would be slow to mount with a tooltip component in every row. */
export const RowAction = ({
  icon: Icon,
  label,
  destructive = false,
  onClick,
}: {
  icon: LucideIcon
  label: string
  destructive?: boolean
  onClick(): void
}) => (
  <button
    type="button"
    aria-label={label}
    title={label}
    onClick={onClick}
    className={cn(
      'flex size-6 items-center justify-center rounded-chip text-muted-foreground -outline-offset-2 transition-colors hover:bg-foreground/8',
      destructive ? 'hover:text-destructive' : 'hover:text-foreground',
    )}
  >
    <Icon aria-hidden className="size-3.5" />
  </button>
)
