import type { WebsiteRank } from '../../../common/insights'
import { formatNumber } from '../../kit/format'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { ListPagination, Row, Rows } from '../lists'
import type { InsightFilter } from '../use-insight-filter'
import { type PagedSection, useStatePerFilter } from '../use-section'
import { DataCard, InsightEmptyState, RankBadge } from '../widgets'
import { WebsiteDialog } from './website-dialog'

const t = text('workspace')

type Website = WebsiteRank['items'][number]

export function PreferenceInsightRank({
  filter,
  data,
  loading,
  paging,
  showPage,
}: PagedSection<WebsiteRank> & { filter: InsightFilter }) {
  const [opened, setOpened] = useStatePerFilter<Website | undefined>(filter, undefined)
  const brand_id = filter.brandId
  const firstPosition = ((data?.page_info.pageNo ?? 1) - 1) * paging.pageSize + 1

  function open(website: Website, rank_position: number) {
    const { channel_id, channel_name } = website
    tracker.track('workspace_preference_insight_rank_item_click', { brand_id, ...website, rank_position })
    tracker.track('workspace_preference_insight_view_detail', { brand_id, channel_id, channel_name })
    setOpened(website)
  }
  function changePage(current: number, page_size: number) {
    tracker.track('workspace_preference_insight_rank_pagination_change', {
      brand_id,
      current,
      page_size,
      total: paging.total,
    })
    showPage(current)
  }
  return (
    <DataCard title={t('pi.websiteRank.title')}>
      <div className="border-t border-border">
        <Rows loading={loading} empty={<InsightEmptyState />}>
          {(data?.items ?? []).map((website, index) => (
            <Row key={website.channel_id} onClick={() => open(website, firstPosition + index)}>
              <RankBadge position={firstPosition + index} />
              <span className="flex min-w-0 flex-1 gap-x-4 py-0.5 @max-xl:flex-col @xl:items-center">
                <span title={website.channel_name} className="flex-1 truncate">
                  {website.channel_name}
                </span>
                <span className="flex flex-wrap gap-x-4">
                  <Count label={t('pi.websiteRank.table.referenceCount')} value={website.reference_count} />
                  <Count
                    label={t('pi.websiteRank.table.referenceArticleCount')}
                    value={website.citation_count}
                  />
                </span>
              </span>
            </Row>
          ))}
        </Rows>
      </div>
      <ListPagination {...paging} onChange={changePage} />
      {opened && (
        <WebsiteDialog
          filter={filter}
          id={opened.channel_id}
          name={opened.channel_name}
          onClose={() => setOpened(undefined)}
        />
      )}
    </DataCard>
  )
}

const Count = ({ label, value }: { label: string; value: number }) => (
  <span className="text-caption whitespace-nowrap text-muted-foreground">
    {label}{' '}
    <span className="inline-block text-body-sm font-semibold text-foreground @xl:min-w-11 @xl:pl-1">
      {formatNumber(value)}
    </span>
  </span>
)
