import { Globe, type LucideIcon, Pencil, Plus, Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { validateAndGetUrl } from '../brands/web-address'
import { Badge } from '../kit/badge'
import { Button } from '../kit/button'
import { cn } from '../kit/cn'
import { ConfirmDialog } from '../kit/confirm-dialog'
import { IconButton } from '../kit/icon-button'
import { Skeleton } from '../kit/placeholders'
import { Hint } from '../kit/tooltip'
import { text } from '../texts'

const t = text('workspace')

export const Section = ({
  icon: Icon,
  title,
  note,
  action,
  children,
}: {
  icon: LucideIcon
  title: string
  note?: string
  action?: ReactNode
  children: ReactNode
}) => (
  <section aria-label={title} className="flex flex-col gap-2.5">
    <header>
      <div className="flex h-8 items-center gap-2">
        <Icon aria-hidden className="size-4 text-muted-foreground" />
        <h3 className="mr-auto text-heading">{title}</h3>
        {action}
      </div>
      {note && <p className="text-caption text-muted-foreground">{note}</p>}
    </header>
    {children}
  </section>
)

export const Card = ({ className, children }: { className?: string; children: ReactNode }) => (
  <div className={cn('group/card rounded-card border border-border px-4', className)}>{children}</div>
)

export const PlaceholderCard = () => (
  <Card className="flex flex-col gap-4 py-5">
    <Skeleton className="w-1/3" />
    <Skeleton className="w-4/5" />
    <Skeleton className="w-1/2" />
  </Card>
)

export const EmptyBox = ({ children }: { children: string }) => (
  <p className="rounded-card border border-dashed border-border py-7 text-center text-body-sm text-muted-foreground">
    {children}
  </p>
)

/** Adds an entry to a list of limited length. */
export const AddButton = ({
  label,
  count,
  limit,
  loading,
  onClick,
}: {
  label: string
  count: number
  limit: number
  loading: boolean
  onClick(): void
}) => (
  <Hint text={count >= limit && `最多可添加 ${limit} 个`}>
    <Button variant="outline" size="sm" disabled={loading || count >= limit} onClick={onClick}>
      <Plus />
      {label}
    </Button>
  </Hint>
)

export const Tags = ({ tags }: { tags: string[] }) =>
  [...new Set(tags)].map(tag => (
    <Badge key={tag} title={tag} className="max-w-full">
      <span className="truncate">{tag}</span>
    </Badge>
  ))

/** The top of a card: the name with its badges, and the website. */
export const Identity = ({
  name,
  industry,
  aliases = [],
  website,
}: {
  name: string
  industry?: string
  aliases?: string[]
  website?: string
}) => (
  <div className="flex min-w-0 flex-1 flex-col items-start gap-1">
    <div className="flex max-w-full flex-wrap items-center gap-1.5">
      <h4 title={name} className="mr-1 truncate text-heading">
        {name}
      </h4>
      {industry && (
        <Badge tone="primary" title={industry} className="max-w-40">
          <span className="truncate">{industry}</span>
        </Badge>
      )}
      <Tags tags={aliases} />
    </div>
    {website && (
      // The agent may store an address without a scheme, or something that is no web address at all.
      <a
        href={validateAndGetUrl(website).formattedUrl}
        target="_blank"
        rel="noopener noreferrer"
        className="flex max-w-full items-center gap-1.5 text-body-sm text-muted-foreground [&[href]]:text-primary [&[href]]:hover:underline"
      >
        <Globe aria-hidden className="size-3.5 shrink-0" />
        <span className="truncate">{website.replace(/^https:\/\/|\/$/g, '')}</span>
      </a>
    )}
  </div>
)

export const Details = ({ description, children }: { description?: string; children: ReactNode }) => (
  <div className="flex flex-col gap-2 border-t border-border py-3">
    {description && (
      <p className="text-body whitespace-pre-wrap wrap-anywhere text-secondary-foreground">{description}</p>
    )}
    <div className="flex flex-wrap items-center gap-1.5 text-caption text-muted-foreground empty:hidden">
      {children}
    </div>
  </div>
)

export const CardActions = ({ onEdit, onDelete }: { onEdit(): void; onDelete(): void }) => (
  <div className="-mt-1 -mr-2 flex shrink-0 self-start opacity-0 transition-opacity group-focus-within/card:opacity-100 group-hover/card:opacity-100">
    <IconButton label={t('bc.edit')} onClick={onEdit}>
      <Pencil />
    </IconButton>
    <IconButton label={t('bc.delete')} className="hover:text-destructive" onClick={onDelete}>
      <Trash2 />
    </IconButton>
  </div>
)

/** Asks before a deletion and is busy while it runs. `onConfirm` shows its own failure. */
export function DeleteConfirmation({
  onConfirm,
  ...props
}: {
  open: boolean
  title: string
  description: string
  onConfirm(): Promise<void>
  onCancel(): void
}) {
  const [isDeleting, setIsDeleting] = useState(false)

  async function confirm() {
    if (!props.open) return
    setIsDeleting(true)
    await onConfirm().catch(error => console.warn('Failed to delete:', error))
    setIsDeleting(false)
  }

  return (
    <ConfirmDialog
      {...props}
      variant="destructive"
      confirmLabel={t('bc.delete')}
      loading={isDeleting}
      onConfirm={confirm}
    />
  )
}
