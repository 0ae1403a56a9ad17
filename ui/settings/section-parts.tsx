import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

export const SettingsGroup = ({
  icon: Icon,
  title,
  children,
}: {
  icon: LucideIcon
  title: string
  children: ReactNode
}) => (
  <section className="mt-5">
    <h3 className="flex items-center gap-2 border-b border-border pb-2 text-body-sm font-semibold">
      <Icon aria-hidden className="size-4 text-muted-foreground" />
      {title}
    </h3>
    {children}
  </section>
)

/** A setting with its explanation on the left and its control on the right. */
export const SettingRow = ({
  title,
  description,
  children,
}: {
  title: string
  description: string
  children: ReactNode
}) => (
  <div className="flex items-center gap-6 py-3">
    <div className="min-w-0 flex-1">
      <p>{title}</p>
      <p className="text-caption text-muted-foreground">{description}</p>
    </div>
    {children}
  </div>
)
