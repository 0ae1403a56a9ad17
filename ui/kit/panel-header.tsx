import type { ReactNode } from 'react'
import { cn } from './cn'

/** The top bar of a pane. The bars of neighbouring panes line up. */
export const PanelHeader = ({
  leading,
  icon,
  title,
  actions,
  className,
  children,
}: {
  leading?: ReactNode
  icon?: ReactNode
  title?: ReactNode
  actions?: ReactNode
  className?: string
  children?: ReactNode
}) => (
  <header
    className={cn(
      'flex h-10.5 shrink-0 items-center gap-2 border-b border-border px-(--page-inset,--spacing(4))',
      className,
    )}
  >
    {leading}
    {icon && <span className="shrink-0 text-muted-foreground [&_svg]:size-4">{icon}</span>}
    {title !== undefined && <h2 className="min-w-0 truncate text-body font-semibold">{title}</h2>}
    {children}
    {actions && <div className="ml-auto flex shrink-0 items-center gap-1">{actions}</div>}
  </header>
)
