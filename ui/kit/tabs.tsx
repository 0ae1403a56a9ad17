import * as Base from 'radix-ui/tabs'
import type { ComponentProps } from 'react'
import { cn } from './cn'

/** Tabs that switch between the views of one object. */
export const Tabs = Base.Root

export const TabsList = ({ className, ...props }: ComponentProps<typeof Base.List>) => (
  <Base.List className={cn('flex gap-5 border-b border-border', className)} {...props} />
)

export const Tab = ({ className, ...props }: ComponentProps<typeof Base.Trigger>) => (
  <Base.Trigger
    className={cn(
      '-mb-px border-b-2 border-transparent pt-2 pb-2.5 text-body whitespace-nowrap text-muted-foreground transition-colors',
      'hover:text-foreground data-[state=active]:border-primary data-[state=active]:font-semibold data-[state=active]:text-primary',
      className,
    )}
    {...props}
  />
)

export const TabPanel = ({ className, ...props }: ComponentProps<typeof Base.Content>) => (
  <Base.Content className={cn('outline-none', className)} {...props} />
)
