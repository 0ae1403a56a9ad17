import { CircleAlert } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from './cn'
import { Spinner } from './spinner'

/** A grey bar where text will stand. Give it the text's size. */
export const Skeleton = ({ className, ...props }: ComponentProps<'div'>) => (
  <div aria-hidden className={cn('late h-3 rounded-[4px] bg-elevated', className)} {...props} />
)

const widths = [
  ['72%', '44%'],
  ['86%', '38%'],
  ['58%', '50%'],
  ['78%', '42%'],
]

/** Stands in for a list of two-line rows. */
export const SkeletonRows = ({ rows = 4, className }: { rows?: number; className?: string }) => (
  <div aria-hidden className={cn('flex flex-col gap-5', className)}>
    {Array.from({ length: rows }, (_, row) => (
      <div key={row} className="flex flex-col gap-2">
        <Skeleton style={{ width: widths[row % 4][0] }} />
        <Skeleton className="h-2.5" style={{ width: widths[row % 4][1] }} />
      </div>
    ))}
  </div>
)

/** Waiting for a whole pane, when nothing is known yet of what will stand there. */
export const Waiting = ({ text, className }: { text?: string; className?: string }) => (
  <div
    role="status"
    className={cn(
      'late flex size-full items-center justify-center gap-2 text-body-sm text-muted-foreground',
      className,
    )}
  >
    <Spinner className="size-4 text-primary" />
    {text}
  </div>
)

interface Message {
  icon?: ReactNode
  title: ReactNode
  hint?: ReactNode
  /** The button that helps. */
  action?: ReactNode
  className?: string
}

/** What is missing, and the next step. */
export const EmptyState = ({ icon, title, hint, action, className }: Message) => (
  <div className={cn('flex flex-col items-center justify-center px-4 py-6 text-center', className)}>
    <span className="text-muted-foreground [&_svg]:size-5">{icon}</span>
    <p className="mt-2 text-body">{title}</p>
    {hint && <p className="text-caption text-muted-foreground">{hint}</p>}
    {action && <div className="mt-2">{action}</div>}
  </div>
)

/** What failed, and a way out. */
export const ErrorState = ({ icon = <CircleAlert className="text-destructive" />, ...message }: Message) => (
  <div role="alert">
    <EmptyState icon={icon} {...message} />
  </div>
)
