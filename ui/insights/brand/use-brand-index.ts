import {
  type QueryClient,
  useMutation,
  useMutationState,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import { toast } from 'sonner'
import type { MentionRecord, MentionRecordPage } from '../../../common/insights'
import { text } from '../../texts'
import { brandIndexApi } from '../insights-api'
import type { InsightFilter } from '../use-insight-filter'
import { useFilteredSection, usePagedSection } from '../use-section'
import { answerKey, sourcesKey } from './use-brand-detail'

const t = text('workspace')

const REFRESH_INTERVAL_MS = 5000

const OVERVIEW = 'brand-overview'
const COMPARISON = 'brand-comparison'
const RECORDS = 'mention-records'
const REANALYSIS = 'reanalysis'

export type MentionType = 'mentioned' | 'unmentioned'

function reloadFigures(client: QueryClient, brandId: string) {
  for (const area of [OVERVIEW, COMPARISON]) void client.invalidateQueries({ queryKey: [area, brandId] })
}

export function useBrandIndex(filter: InsightFilter) {
  const overview = useFilteredSection(OVERVIEW, filter, brandIndexApi.overview)
  const { data, isError, isFetching } = useQuery({
    queryKey: [COMPARISON, filter.brandId, filter],
    queryFn: () => brandIndexApi.competitorCompar(filter),
  })
  return { overview, comparison: { data: isError ? undefined : data, loading: isFetching } }
}

/** The paged answers behind the figures. The page refreshes silently while one of them is being analysed. */
export function useMentionRecords(filter: InsightFilter, reanalyzingIds: string[]) {
  const { brandId } = filter
  const client = useQueryClient()
  const [mentionType, setMentionType] = useState<MentionType>('mentioned')

  const recordsOf = (reply: MentionRecordPage | undefined): MentionRecord[] =>
    (reply?.items ?? []).map(record =>
      reanalyzingIds.includes(record.result_id) ? { ...record, analysis_status: 'processing' } : record,
    )
  const { data, ...list } = usePagedSection(
    RECORDS,
    filter,
    page => brandIndexApi.mentionRecords({ ...filter, mentionType, ...page }),
    {
      variant: mentionType,
      refreshInterval: (reply: MentionRecordPage) =>
        recordsOf(reply).some(isBeingAnalysed) && REFRESH_INTERVAL_MS,
    },
  )

  // Finished analyses have changed the indices.
  const isAnalysing = (data?.items ?? []).some(isBeingAnalysed)
  const wasAnalysing = useRef(false)
  useEffect(() => {
    if (wasAnalysing.current && !isAnalysing) reloadFigures(client, brandId)
    wasAnalysing.current = isAnalysing
  }, [isAnalysing, client, brandId])

  return {
    ...list,
    records: recordsOf(data),
    mentionType,
    showMentionType(type: MentionType) {
      setMentionType(type)
      list.showPage(1)
    },
  }
}

/** Returns whether the answer is waiting for its analysis or being analysed. */
export const isBeingAnalysed = ({ analysis_status: status }: MentionRecord) =>
  status === 'pending' || status === 'processing'

/** Runs re-analyses. They belong to the query client, so they continue when the dialog or the tab is closed. */
export function useReanalysis(brandId: string, onEnded: (resultId: string) => void) {
  const client = useQueryClient()
  const mutationKey = [REANALYSIS, brandId]
  const { mutate } = useMutation({
    mutationKey,
    async mutationFn(resultId: string) {
      await brandIndexApi.reanalyze({ brandId, resultId })
      reloadFigures(client, brandId)
      await client.invalidateQueries({ queryKey: answerKey(brandId, resultId) }, { throwOnError: true })
      void client.resetQueries({ queryKey: sourcesKey(brandId, resultId) })
    },
    onError: () => void toast.error(t('bi.detail.reanalyzeFailed')),
    async onSettled(_data, _error, resultId) {
      await client.invalidateQueries({ queryKey: [RECORDS, brandId] })
      onEnded(resultId)
    },
  })
  const reanalyzingIds = useMutationState({
    filters: { mutationKey, status: 'pending' },
    select: mutation => String(mutation.state.variables),
  })
  return { reanalyze: mutate, reanalyzingIds }
}
