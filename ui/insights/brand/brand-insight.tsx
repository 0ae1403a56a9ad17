import { useState } from 'react'
import type { MentionRecord } from '../../../common/insights'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import { DashboardNotices } from '../dashboard-notices'
import { InsightHeader, QUESTION_TYPE_OPTIONS } from '../insight-header'
import { type InsightFilter, useInsightFilter } from '../use-insight-filter'
import { InsightPage } from '../widgets'
import { AnswerDetailDialog } from './answer-detail-dialog'
import { BrandIndexDashboard } from './brand-index-dashboard'
import { BrandIndexMentionTable } from './mention-table'
import { useBrandIndex, useMentionRecords, useReanalysis } from './use-brand-index'

const t = text('workspace')

/** Only recommendation questions leave it to the AI which brands to name. */
const BRAND_INSIGHT_QUESTION_TYPE_OPTIONS = QUESTION_TYPE_OPTIONS.filter(({ value }) => value === 0)

/** The tab that shows how often, and in which place, AI answers name the brand. */
export function BrandInsight({ brandId }: { brandId: string }) {
  useTrackScreen('workspace_tab_insight', { brandId })
  const { filter, controls, moveToToday } = useInsightFilter('brand', brandId)
  return (
    <InsightPage brandId={brandId}>
      <InsightHeader
        title={t('bi.title')}
        subtitle={t('bi.subtitle')}
        questionTypeOptions={BRAND_INSIGHT_QUESTION_TYPE_OPTIONS}
        {...controls}
      />
      <DashboardNotices brandId={brandId} onReload={moveToToday} />
      <Figures filter={filter} />
      <Answers filter={filter} />
    </InsightPage>
  )
}

const Figures = ({ filter }: { filter: InsightFilter }) => (
  <BrandIndexDashboard filter={filter} {...useBrandIndex(filter)} />
)

function Answers({ filter }: { filter: InsightFilter }) {
  const { brandId } = filter
  const [opened, setOpened] = useState<MentionRecord>()
  const { reanalyze, reanalyzingIds } = useReanalysis(brandId, resultId =>
    setOpened(record => (record?.result_id === resultId ? { ...record, analysis_status: null } : record)),
  )
  const { showPage, showMentionType, ...list } = useMentionRecords(filter, reanalyzingIds)

  function open(record: MentionRecord) {
    const { result_id, question, model } = record
    tracker.track('workspace_brand_insight_view_detail', { brand_id: brandId, result_id, question, model })
    setOpened(record)
  }
  function changePage(current: number, page_size: number) {
    showPage(current)
    tracker.track('workspace_brand_insight_pagination_change', { brand_id: brandId, current, page_size })
  }
  return (
    <>
      <BrandIndexMentionTable
        {...list}
        onMentionTypeChange={showMentionType}
        onPageChange={changePage}
        onOpen={open}
      />
      {opened && (
        <AnswerDetailDialog
          brandId={brandId}
          record={opened}
          reanalyzing={reanalyzingIds.includes(opened.result_id)}
          onReanalyze={() => reanalyze(opened.result_id)}
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  )
}
