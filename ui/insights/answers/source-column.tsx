import { isValid } from 'date-fns/isValid'
import { parseISO } from 'date-fns/parseISO'
import { memo, type ReactNode } from 'react'
import type { RelatedArticle } from '../../../common/insights'
import { formatBeijingTimestamp, formatDate, formatWithDefault } from '../../kit/format'
import { SkeletonRows } from '../../kit/placeholders'
import { useGrowingCount } from '../../kit/use-growing-count'
import { text } from '../../texts'
import { Facts, InsightEmptyState } from '../widgets'
import { toWebAddress } from './markdown-text'

const t = text('workspace')

const NEAR_END_PX = 60
/** More sources than the column can show at once. */
const FIRST_SCREEN = 30

/** Sites also give dates such as "3 天前"; the day on which the reference was stored is shown for those. */
export function referenceDate({ published_at, date_time }: RelatedArticle) {
  const published = parseISO(published_at ?? '')
  return isValid(published)
    ? formatDate(published, 'YYYY/MM/DD')
    : formatBeijingTimestamp(date_time, 'YYYY/MM/DD')
}

/** The pages that an answer cites. */
export function SourceColumn({
  count,
  articles,
  loading,
  emptyText,
  dateOf,
  footer,
  onOpen,
  onScrollNearEnd,
}: {
  count: string
  articles: RelatedArticle[]
  loading: boolean
  emptyText?: string
  dateOf: (article: RelatedArticle) => string
  footer?: ReactNode
  onOpen?: (article: RelatedArticle) => void
  onScrollNearEnd?: () => void
}) {
  const shownCount = useGrowingCount(articles.length, { first: FIRST_SCREEN, step: 50 })
  return (
    <aside className="flex shrink-0 flex-col border-border bg-surface max-md:h-2/5 max-md:border-t md:w-80 md:border-l dark:bg-card">
      <div className="flex h-11 shrink-0 items-center justify-between px-4">
        <h3 className="font-semibold">{t('bi.detail.relatedArticles')}</h3>
        <span className="text-caption text-muted-foreground">{count}</span>
      </div>
      <div
        className="relative min-h-0 flex-1 overflow-y-auto"
        onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
          if (scrollTop + clientHeight >= scrollHeight - NEAR_END_PX) onScrollNearEnd?.()
        }}
      >
        <ul>
          {articles.slice(0, shownCount).map(article => (
            <Source key={article.ref_url} article={article} date={dateOf(article)} onOpen={onOpen} />
          ))}
        </ul>
        {!articles.length &&
          (loading ? <SkeletonRows rows={3} className="p-4" /> : <InsightEmptyState title={emptyText} />)}
        {footer}
      </div>
    </aside>
  )
}

const Source = memo(function Source({
  article,
  date,
  onOpen,
}: {
  article: RelatedArticle
  date: string
  onOpen?: (article: RelatedArticle) => void
}) {
  const href = toWebAddress(article.ref_url)
  return (
    <li className="border-t border-border [contain-intrinsic-size:auto_100px] [content-visibility:auto]">
      {/* The minimum height makes ten sources overflow the column, so the next page can always be scrolled to. */}
      <a
        href={href}
        target="_blank"
        rel="noopener noreferrer"
        className="flex min-h-18 flex-col justify-center gap-0.5 px-4 py-2.5 wrap-anywhere -outline-offset-2 transition-colors not-[[href]]:cursor-not-allowed not-[[href]]:opacity-60 [[href]]:hover:bg-elevated"
        onClick={() => href && onOpen?.(article)}
      >
        <Facts facts={[formatWithDefault(article.source, String), date]} />
        <span className="line-clamp-2 text-body-sm font-semibold">
          {formatWithDefault(article.title, String)}
        </span>
        {article.summary && (
          <span className="line-clamp-2 text-caption text-secondary-foreground">{article.summary}</span>
        )}
      </a>
    </li>
  )
})
