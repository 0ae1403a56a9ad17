import { ExternalLink } from 'lucide-react'
import { useRef } from 'react'
import type { CitedArticle } from '../../../common/insights'
import { Badge } from '../../kit/badge'
import { Dialog, DialogClose, DialogContent, DialogHeader, DialogTitle } from '../../kit/dialog'
import { formatBeijingTimestamp, formatNumber } from '../../kit/format'
import { ErrorState, Waiting } from '../../kit/placeholders'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import { AnswerMarkdown } from '../answers/answer-markdown'
import { toWebAddress } from '../answers/markdown-text'
import { ListPagination } from '../lists'
import type { InsightFilter } from '../use-insight-filter'
import { Facts, InsightEmptyState } from '../widgets'
import { usePreferenceDetail } from './use-preference-insight'

const t = text('workspace')

/** The articles of one website that the answers cite. */
export function WebsiteDialog({
  filter,
  id,
  name,
  onClose,
}: {
  filter: InsightFilter
  id: string
  name: string
  onClose: () => void
}) {
  useTrackScreen('workspace_tab_preference_detail', { brandId: filter.brandId, isModal: true })
  const { data, loading, paging, showPage } = usePreferenceDetail(filter, id)
  const viewedCount = useRef(0)
  const event = { brand_id: filter.brandId, channel_id: id }

  function close() {
    tracker.track('workspace_preference_insight_close_detail', {
      ...event,
      article_viewed_count: viewedCount.current,
    })
    onClose()
  }
  function trackArticle({ article_title, article_url, is_match }: CitedArticle) {
    tracker.track('workspace_preference_insight_click_article', {
      ...event,
      article_title,
      article_url,
      is_match,
    })
    viewedCount.current++
  }
  function changePage(current: number, page_size: number) {
    tracker.track('workspace_preference_insight_detail_pagination_change', {
      ...event,
      current,
      page_size,
      total: paging.total,
    })
    showPage(current)
  }
  return (
    <Dialog open onClose={close} className="h-180 max-w-200">
      <DialogHeader className="flex items-baseline gap-3 border-b border-border pr-14 pb-4">
        <DialogTitle title={name} className="truncate pr-0">
          {name}
        </DialogTitle>
        {data && (
          <span className="shrink-0 text-body-sm text-muted-foreground">
            {t('pi.websiteDetail.articleCount', { count: paging.total })}
          </span>
        )}
        <DialogClose />
      </DialogHeader>
      <DialogContent data-autofocus tabIndex={-1} className="py-0 outline-none">
        {loading ? (
          <Waiting text={t('bi.loading')} />
        ) : !data ? (
          <div className="grid h-full place-content-center">
            <ErrorState title="引用文章加载失败" onRetry={() => showPage(paging.current)} />
          </div>
        ) : data.items.length ? (
          <ul className="divide-y divide-border">
            {data.items.map(article => (
              <Article key={article.article_url} article={article} onOpen={() => trackArticle(article)} />
            ))}
          </ul>
        ) : (
          <InsightEmptyState className="h-full" />
        )}
      </DialogContent>
      <ListPagination {...paging} onChange={changePage} />
    </Dialog>
  )
}

function Article({ article, onOpen }: { article: CitedArticle; onOpen: () => void }) {
  const title = article.article_title || article.article_url
  const counted = (label: string, count: number) => count > 0 && `${label} ${formatNumber(count)}`
  return (
    <li className="space-y-1 py-4">
      <div className="flex items-center gap-2">
        <a
          href={toWebAddress(article.article_url)}
          target="_blank"
          rel="noopener noreferrer"
          title={title}
          className="flex min-w-0 items-center gap-1.5 font-semibold transition-colors [[href]]:hover:text-primary"
          onClick={onOpen}
        >
          <ExternalLink className="size-3.5 shrink-0 text-muted-foreground" />
          <span className="truncate">{title}</span>
        </a>
        {article.is_match && <Badge tone="primary">{t('pi.websiteDetail.velmoraTag')}</Badge>}
      </div>
      <AnswerMarkdown markdown={article.article_content} className="text-body-sm text-secondary-foreground" />
      <Facts
        facts={[
          formatBeijingTimestamp(article.date_time),
          counted(t('pi.websiteRank.reference'), article.reference_count),
          counted(t('pi.websiteRank.citation'), article.citation_count),
        ]}
      />
    </li>
  )
}
