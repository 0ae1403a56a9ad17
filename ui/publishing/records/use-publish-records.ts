import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import type { PublishRecord } from '../../../common/publish-records'
import { desktopAPI } from '../../bridge'
import type { TimeRange } from '../../insights/filter-fields'
import { useSection } from '../../insights/use-section'
import { tracker } from '../../usage/tracker'
import { articlePublishesApi, normalizeQuestionType } from './article-publishes-api'
import { displayStatus, isRefusedPlacement } from './record-display'
import type { RecordQueryControls } from './use-record-query'

const REVIEW_RELOAD_MS = 30_000

/** Invalidating this key reloads every list of the brand's records. */
export const publishRecordsKey = (brandId: string) => ['publish-records', brandId]

export interface RecordScope {
  brandId: string
  /** Together with `docId`, limits the list to one document on one platform or medium. */
  publisher?: string
  docId?: string
  /** These three narrow the citation figures, not the records. */
  questionType?: number | null
  platformCode?: string
  timeRange?: TimeRange
}

/** Loads a page of records, and reloads it when the brand gets a record or a citation, or a placement moves on. */
export function usePublishRecords(
  { brandId, publisher, docId, questionType, platformCode, timeRange }: RecordScope,
  { query: { page, sortBy, source, keyword }, navigation }: RecordQueryControls,
  pageSize: number,
  onRecordChange?: () => void,
) {
  const paging = { brandId, page, pageSize, sortBy }
  const request =
    publisher && docId
      ? { ...paging, publisher, docId }
      : {
          ...paging,
          source,
          searchKeyword: keyword || undefined,
          questionType: normalizeQuestionType(questionType),
          platformCode: platformCode === 'all' ? undefined : platformCode,
          startTime: timeRange?.[0],
          endTime: timeRange?.[1],
        }
  const { data, loading, refreshing } = useSection({
    queryKey: [...publishRecordsKey(brandId), request, navigation],
    queryFn: () =>
      'docId' in request
        ? articlePublishesApi.listByPublisherAndDoc(request)
        : articlePublishesApi.listByBrand(request),
    // The main process announces no event when an article passes its review.
    refetchInterval: ({ state }) =>
      !!state.data?.items.some(record => displayStatus(record) === 'pending_review') && REVIEW_RELOAD_MS,
  })

  const client = useQueryClient()
  async function reload({ throwOnError = false } = {}) {
    const queryKey = publishRecordsKey(brandId)
    // Invalidating alone would keep a first load that is still running, whose reply may predate the change.
    await client.cancelQueries({ queryKey })
    await client.invalidateQueries({ queryKey }, { throwOnError })
  }

  const onPlacementChanged = useEffectEvent(() => {
    void reload()
    onRecordChange?.()
  })
  useEffect(
    () =>
      desktopAPI.mediaDelivery.onStatusChanged(changes => {
        if (changes.some(change => change.brandId === brandId)) onPlacementChanged()
      }),
    [brandId],
  )
  const reloadList = useEffectEvent(() => void reload())
  useEffect(
    () => desktopAPI.articlePublishes.onChanged(change => change.brandId === brandId && reloadList()),
    [brandId],
  )
  useFailedPlacementReports(data?.items)

  // A reload keeps the rows, so that an open status card or edit panel stays.
  return { data, loading: loading && !refreshing, reload }
}

/** Reports each failed placement once for as long as it stays listed. */
function useFailedPlacementReports(records: PublishRecord[] | undefined) {
  const reported = useRef(new Set<string>())
  useEffect(() => {
    const failed = (records ?? []).filter(record => isRefusedPlacement(record) && record.failure_message)
    for (const record of failed)
      if (!reported.current.has(record.id))
        tracker.track('media_publish_fulfillment_failed', {
          brand_id: record.brand_id,
          order_id: record.order_id ?? '',
          platform_code: record.content_channel_name || record.media_name || '',
          error_message: record.failure_message,
        })
    reported.current = new Set(failed.map(({ id }) => id))
  }, [records])
}
