import { useQuery } from '@tanstack/react-query'
import { articlePublishesApi } from '../../publishing/records/article-publishes-api'
import { PublishRecordList } from '../../publishing/records/publish-record-list'
import { publishRecordsKey } from '../../publishing/records/use-publish-records'
import { text } from '../../texts'
import { useWorkspaceStore } from '../../workspace-store'
import type { InsightFilter } from '../use-insight-filter'
import { DataCard } from '../widgets'

const t = text('workspace')

/** The brand's publish records, with citation figures for the tab's filter. */
export function ArticlePublishTrackingPanel({ filter }: { filter: InsightFilter }) {
  const { brandId, questionType, platformCode, startTime, endTime } = filter
  const navigation = useWorkspaceStore(state => state.publishTrackingNav)

  // Every load of the tab also checks whether the articles under review have gone online.
  useQuery({
    queryKey: ['review-check', brandId, filter],
    async queryFn({ client }) {
      const result = await articlePublishesApi.checkPendingReview({ brandId })
      if (result.updated > 0) void client.invalidateQueries({ queryKey: publishRecordsKey(brandId) })
      return result
    },
  })

  return (
    <DataCard data-testid="publish-tracking-panel" aria-label={t('pi.publishTracking.title')}>
      <PublishRecordList
        brandId={brandId}
        questionType={questionType}
        platformCode={platformCode}
        timeRange={[startTime, endTime]}
        navigationPayload={navigation}
        showSearch
        showSourceFilter
      />
    </DataCard>
  )
}
