import { ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { cn } from '../../kit/cn'

/** One line in the list of the agent's steps. */
export const stepStyles =
  'flex h-7 max-w-full items-center gap-2 text-left text-body-sm [&_svg]:size-3.5 [&_svg]:shrink-0'
export const stepButtonStyles = `${stepStyles} cursor-pointer rounded-chip transition-colors hover:text-foreground`

export const Chevron = ({ open, className }: { open: boolean; className?: string }) => (
  <ChevronRight className={cn('transition-transform', open && 'rotate-90', className)} />
)

/** A step that opens to show more. Its icon turns into a chevron under the pointer. */
export function CollapsibleSection({
  title,
  icon,
  trailing,
  defaultExpanded = false,
  expanded: controlled,
  onToggle,
  children,
}: {
  title: ReactNode
  icon: ReactNode
  trailing?: ReactNode
  defaultExpanded?: boolean
  /** When given, the caller keeps the state. */
  expanded?: boolean
  onToggle?(expanded: boolean): void
  children: ReactNode
}) {
  const [own, setOwn] = useState(defaultExpanded)
  const expanded = controlled ?? own
  // The content is built when it is first shown, and then stays, so that it keeps its state.
  const [wasExpanded, setWasExpanded] = useState(expanded)
  if (expanded && !wasExpanded) setWasExpanded(true)
  return (
    <div>
      <button
        type="button"
        aria-expanded={expanded}
        className={cn(stepButtonStyles, 'group/section text-secondary-foreground', trailing && 'w-full')}
        onClick={() => {
          setOwn(!expanded)
          onToggle?.(!expanded)
        }}
      >
        <span className="text-muted-foreground group-hover/section:hidden group-focus-visible/section:hidden">
          {icon}
        </span>
        <Chevron
          open={expanded}
          className="hidden group-hover/section:block group-focus-visible/section:block"
        />
        <span className="min-w-0 flex-1 truncate">{title}</span>
        {trailing}
      </button>
      <div hidden={!expanded} className="mb-1 ml-1.5 border-l border-border pl-2.5 @xs:pl-4">
        {(expanded || wasExpanded) && children}
      </div>
    </div>
  )
}
