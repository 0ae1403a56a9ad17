/** The shared styles of menus, lists and other pop-up layers. They appear above dialogs. */
export const floatingStyles =
  'motion-menu z-[65] rounded-card border border-border bg-popover text-foreground shadow-menu outline-none'

export const floatingItemStyles =
  'flex min-h-8 cursor-default items-center gap-2 rounded-chip px-2.5 text-body-sm outline-none select-none data-highlighted:bg-surface dark:data-highlighted:bg-elevated data-disabled:pointer-events-none data-disabled:opacity-40 [&_svg]:size-3.5 [&_svg]:shrink-0 [&_svg]:text-muted-foreground'
