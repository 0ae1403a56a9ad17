import * as Base from 'radix-ui/tooltip'
import type { ComponentProps, FocusEvent, ReactElement, ReactNode } from 'react'
import { cn } from './cn'
import { withContent } from './with-content'

export const TooltipProvider = Base.Provider
const Tooltip = Base.Root

/**
 * Opening or closing a dialog moves the focus. A tooltip opened by that would swallow the next Escape. The focus comes
 * from nowhere when the dialog's pressed button was disabled while it saved, and when the user returns to the window.
 */
function ignoreFocusMovedByDialog(event: FocusEvent) {
  const dialogOf = (element: Element) => element.closest?.('[role=dialog]')
  const from = event.relatedTarget
  if (!from || dialogOf(event.currentTarget) !== dialogOf(from)) event.preventDefault()
}

const TooltipTrigger = ({
  render,
  children,
  ...props
}: ComponentProps<typeof Base.Trigger> & { render?: ReactElement }) => (
  <Base.Trigger asChild={!!render} onFocus={ignoreFocusMovedByDialog} {...props}>
    {render ? withContent(render, children) : children}
  </Base.Trigger>
)

const TooltipContent = ({ className, sideOffset = 4, ...props }: ComponentProps<typeof Base.Content>) => (
  <Base.Portal>
    <Base.Content
      sideOffset={sideOffset}
      collisionPadding={8}
      className={cn(
        'motion-menu z-[70] max-w-80 rounded-control border border-border bg-popover px-2.5 py-1.5 text-caption text-foreground shadow-menu',
        className,
      )}
      {...props}
    />
  </Base.Portal>
)

/** Shows a tooltip on hover or keyboard focus. It also works on a disabled element, to explain why it is disabled. */
export function Hint({
  text,
  side,
  isSelectable = false,
  children,
}: {
  text: ReactNode
  side?: ComponentProps<typeof Base.Content>['side']
  /** The pointer can enter the tooltip to copy its text. The tooltip then takes the clicks on what it covers. */
  isSelectable?: boolean
  children: ReactElement<{ disabled?: boolean }>
}) {
  if (!text) return children
  // A disabled button receives no pointer events, so it needs a wrapper that does.
  const element = children.props.disabled ? (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the reason must be within reach of the keyboard
    <span tabIndex={0} className="inline-flex rounded-control">
      {children}
    </span>
  ) : (
    children
  )
  return (
    <Tooltip disableHoverableContent={!isSelectable}>
      <TooltipTrigger render={element} />
      <TooltipContent side={side} className={cn(isSelectable && 'select-text')}>
        {text}
      </TooltipContent>
    </Tooltip>
  )
}
