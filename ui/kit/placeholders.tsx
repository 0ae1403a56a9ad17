import { CircleAlert, RefreshCw } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { Button } from './button'
import { cn } from './cn'
import { Spinner } from './spinner'

/** A grey placeholder bar for text that is loading. Give it the size of the text. */
export const Skeleton = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="skeleton"
    aria-hidden
    className={cn('late h-3 rounded-[4px] bg-elevated', className)}
    {...props}
  />
)

const widths = [
  ['72%', '44%'],
  ['86%', '38%'],
  ['58%', '50%'],
  ['78%', '42%'],
]

/** A loading placeholder for a list of two-line rows. */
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

/** A loading indicator for a whole pane whose layout is not known yet. */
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
  /** Optional action button. */
  action?: ReactNode
  className?: string
}

/** Explains that there is no content and suggests the next step. */
export const EmptyState = ({ icon, title, hint, action, className }: Message) => (
  <div className={cn('flex flex-col items-center justify-center px-4 py-6 text-center', className)}>
    <span className="text-muted-foreground [&_svg]:size-5">{icon}</span>
    <p className="mt-2 text-body">{title}</p>
    {hint && <p className="text-caption wrap-anywhere text-muted-foreground">{hint}</p>}
    {action && <div className="mt-2">{action}</div>}
  </div>
)

/** Explains what failed and, if another attempt can help, offers one. */
export const ErrorState = ({
  icon = <CircleAlert className="text-destructive" />,
  onRetry,
  retryLabel = '重新加载',
  ...message
}: Omit<Message, 'action'> & { onRetry?(): void; retryLabel?: string }) => (
  <div role="alert">
    <EmptyState
      icon={icon}
      action={
        onRetry && (
          <Button variant="outline" size="sm" onClick={() => onRetry()}>
            <RefreshCw />
            {retryLabel}
          </Button>
        )
      }
      {...message}
    />
  </div>
)
