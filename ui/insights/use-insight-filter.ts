import { useMemo, useState } from 'react'
import { tracker } from '../usage/tracker'
import { useWorkspaceStore } from '../workspace-store'
import type { TimeRange } from './filter-fields'
import { getDaysFromRange, getNow, moveToDayOf } from './time-range'

export const ALL_PLATFORMS = 'all'
export const ALL_QUESTION_TYPES = -1

/** For each tab, the store fields that hold its filter and the usage events of their changes. */
const TABS = {
  brand: {
    timeRange: ['brandInsightTimeRange', 'workspace_brand_insight_time_range_change'],
    platform: ['brandInsightPlatformCode', 'workspace_brand_insight_platform_change'],
    questionType: ['brandInsightQuestionType', 'workspace_brand_insight_question_type_change'],
  },
  emotion: {
    timeRange: ['emotionTimeRange', 'workspace_emotion_analysis_time_range_change'],
    platform: ['emotionPlatformCode', 'workspace_emotion_analysis_platform_change'],
    questionType: undefined,
  },
  sources: {
    timeRange: ['preferenceInsightTimeRange', 'workspace_preference_insight_time_range_change'],
    platform: ['preferenceInsightPlatformCode', 'workspace_preference_insight_platform_change'],
    questionType: ['preferenceInsightQuestionType', 'workspace_preference_insight_question_type_change'],
  },
} as const

/** A filter as requests carry it: "all platforms" and "all types" are left out. */
export interface InsightFilter {
  brandId: string
  startTime: number
  endTime: number
  platformCode?: string
  questionType?: number
}

export interface FilterControls {
  timeRange: TimeRange
  platformCode: string
  questionType: number
  onTimeRangeChange(range: TimeRange): void
  onPlatformCodeChange(code: string): void
  onQuestionTypeChange(type: number): void
}

/**
 * Returns a tab's filter for its requests, and the values and callbacks for its header. A dashboard that stays open
 * past midnight calls `moveToToday` before it reloads. A change of the filter does the same.
 */
export function useInsightFilter(tab: keyof typeof TABS, brandId: string) {
  const fields = TABS[tab]
  const chosenRange = useWorkspaceStore(state => state[fields.timeRange[0]])
  const [loadedAt, setLoadedAt] = useState(getNow)
  const timeRange = useMemo(() => moveToDayOf(loadedAt, chosenRange), [loadedAt, chosenRange])
  const platformCode = useWorkspaceStore(state => state[fields.platform[0]])
  const questionType = useWorkspaceStore(state =>
    fields.questionType ? state[fields.questionType[0]] : ALL_QUESTION_TYPES,
  )

  const filter = useMemo<InsightFilter>(
    () => ({
      brandId,
      startTime: timeRange[0],
      endTime: timeRange[1],
      ...(platformCode !== ALL_PLATFORMS && { platformCode }),
      ...(questionType !== ALL_QUESTION_TYPES && { questionType }),
    }),
    [brandId, timeRange, platformCode, questionType],
  )

  const moveToToday = () => setLoadedAt(getNow())
  function change(name: keyof typeof fields, value: unknown, properties: Record<string, unknown>) {
    if (!fields[name]) return
    const [field, event] = fields[name]
    tracker.track(event, { brand_id: brandId, ...properties })
    useWorkspaceStore.setState({ [field]: value })
    moveToToday()
  }
  const controls: FilterControls = {
    timeRange,
    platformCode,
    questionType,
    onTimeRangeChange: range => change('timeRange', range, { days: getDaysFromRange(range) }),
    onPlatformCodeChange: code => change('platform', code, { platform_code: code }),
    onQuestionTypeChange: type => change('questionType', type, { question_type: type }),
  }
  return { filter, controls, moveToToday }
}
