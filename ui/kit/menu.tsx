import * as Base from 'radix-ui/dropdown-menu'
import { type ComponentProps, type ReactElement, useState } from 'react'
import { cn } from './cn'
import { floatingItemStyles, floatingStyles } from './floating'

export const Menu = Base.Root

/** Opens the menu. `render` is the trigger button. */
export const MenuTrigger = ({ render }: { render: ReactElement }) => (
  // The click that closes the menu must not move the focus to the button.
  <Base.Trigger asChild onMouseDown={event => event.preventDefault()}>
    {render}
  </Base.Trigger>
)

/** The open menu holds the focus. Closing returns it to where it was before, unless something else has taken it. */
function Content(props: ComponentProps<typeof Base.Content>) {
  const [focusedBefore] = useState(() => document.activeElement as HTMLElement)
  return (
    <Base.Content
      onCloseAutoFocus={event => {
        const { activeElement, body } = document
        // Otherwise the menu's button takes the focus.
        if (activeElement !== body || focusedBefore !== body) event.preventDefault()
        if (activeElement === body) focusedBefore.focus({ preventScroll: true })
      }}
      {...props}
    />
  )
}

export const MenuContent = ({
  className,
  sideOffset = 4,
  align = 'start',
  ...props
}: ComponentProps<typeof Base.Content>) => (
  <Base.Portal>
    <Content
      sideOffset={sideOffset}
      align={align}
      collisionPadding={8}
      className={cn(
        floatingStyles,
        'max-h-(--radix-dropdown-menu-content-available-height) min-w-45 overflow-y-auto p-1',
        className,
      )}
      {...props}
    />
  </Base.Portal>
)

export const MenuItem = ({
  destructive = false,
  className,
  ...props
}: ComponentProps<typeof Base.Item> & { destructive?: boolean }) => (
  <Base.Item
    className={cn(floatingItemStyles, destructive && 'text-destructive [&_svg]:text-destructive', className)}
    {...props}
  />
)

export const MenuSeparator = () => <Base.Separator className="-mx-1 my-1 h-px bg-border" />
