import { Inbox } from 'lucide-react'
import { type ComponentProps, Fragment, type ReactNode } from 'react'
import { cn } from '../kit/cn'
import { MiddleDot } from '../kit/middle-dot'
import { EmptyState, Skeleton } from '../kit/placeholders'
import { text } from '../texts'

const t = text('workspace')

/** The scrolling column of a dashboard. Its content is mounted afresh for each brand, and only when there is one. */
export const InsightPage = ({ brandId, children }: { brandId: string; children: ReactNode }) =>
  brandId ? (
    <div key={brandId} className="@container relative size-full overflow-y-auto [scrollbar-gutter:stable]">
      <div className="flex flex-col gap-4 px-(--page-inset,--spacing(4)) py-4 @lg:px-(--page-inset,--spacing(6)) @lg:py-6">
        {children}
      </div>
    </div>
  ) : (
    <InsightEmptyState className="h-full" title={t('bi.noBrandData')} hint={t('bi.noBrandHint')} />
  )

export const InsightEmptyState = ({
  icon = <Inbox />,
  title = t('bi.noData'),
  className,
  ...message
}: Partial<ComponentProps<typeof EmptyState>>) => (
  <EmptyState
    icon={icon}
    title={title}
    className={cn('flex-1 py-10 text-secondary-foreground', className)}
    {...message}
  />
)

/** The frame of a section. Its children reach the edges; `CardBody` gives them the card's padding. */
export const DataCard = ({
  title,
  extra,
  className,
  children,
  ...props
}: ComponentProps<'section'> & { extra?: ReactNode }) => (
  <section
    aria-label={title}
    className={cn('flex min-w-0 flex-col rounded-card border border-border bg-card', className)}
    {...props}
  >
    {title && (
      <div className="flex min-h-12 flex-wrap items-center justify-between gap-x-4 gap-y-1 px-5 py-2.5">
        <h3 className="font-semibold">{title}</h3>
        {extra}
      </div>
    )}
    {children}
  </section>
)

export const CardBody = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={cn('flex grow flex-col px-5 pb-3', className)} {...props} />
)

/** A dashboard's first section: a title, the number of conversations, and the metric cards as children. */
export const OverviewSection = ({
  title,
  countLabel,
  count,
  children,
}: {
  title: string
  countLabel: string
  /** Undefined shows a placeholder. */
  count: string | undefined
  children: ReactNode
}) => (
  <section aria-label={title}>
    <div className="mb-3 flex flex-wrap items-center justify-between gap-x-4">
      <h2 className="text-heading">{title}</h2>
      {count === undefined ? (
        <Skeleton className="w-32" />
      ) : (
        <p className="text-body-sm whitespace-nowrap text-muted-foreground">
          {countLabel} <strong className="font-semibold text-foreground">{count}</strong> {t('bi.times')}
        </p>
      )}
    </div>
    <div className="grid auto-cols-fr grid-flow-col gap-2 @lg:gap-4">{children}</div>
    {count === '0' && <p className="mt-2 text-caption text-muted-foreground">{t('bi.noAnswersHint')}</p>}
  </section>
)

/** Short facts with a dot between them. Empty ones are left out. */
export const Facts = ({ facts, className }: { facts: ReactNode[]; className?: string }) => (
  <span className={cn('flex flex-wrap items-center text-caption text-muted-foreground', className)}>
    {facts.filter(Boolean).map((fact, index) => (
      <Fragment key={index}>
        {index > 0 && <MiddleDot />}
        {fact}
      </Fragment>
    ))}
  </span>
)

/** A position in a ranking. */
export const RankBadge = ({ position, own = false }: { position: number; own?: boolean }) => (
  <span
    className={cn(
      'flex h-5 min-w-5 shrink-0 items-center justify-center rounded-full px-0.5 text-caption font-semibold',
      own ? 'bg-primary text-primary-foreground' : 'bg-elevated text-secondary-foreground',
    )}
  >
    {position}
  </span>
)
