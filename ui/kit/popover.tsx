import * as Base from 'radix-ui/popover'
import type { ComponentProps, ReactElement } from 'react'
import { cn } from './cn'
import { floatingStyles } from './floating'

export const Popover = Base.Root

/** Opens the popover. `render` is the trigger button. */
export const PopoverTrigger = ({ render }: { render: ReactElement }) => (
  <Base.Trigger asChild>{render}</Base.Trigger>
)

export const PopoverContent = ({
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
      className={cn(floatingStyles, 'p-3 text-body-sm', className)}
      {...props}
    />
  </Base.Portal>
)
