import * as Base from 'radix-ui/dropdown-menu'
import type { ComponentProps, ReactElement } from 'react'
import { cn } from './cn'
import { floatingItemStyles, floatingStyles } from './floating'

export const Menu = Base.Root

/** Opens the menu. `render` is the trigger button. */
export const MenuTrigger = ({ render }: { render: ReactElement }) => (
  <Base.Trigger asChild>{render}</Base.Trigger>
)

export const MenuContent = ({
  className,
  sideOffset = 4,
  align = 'start',
  ...props
}: ComponentProps<typeof Base.Content>) => (
  <Base.Portal>
    <Base.Content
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
