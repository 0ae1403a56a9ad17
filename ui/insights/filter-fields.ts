/** Start and end in Unix seconds. */
export type TimeRange = [from: number, to: number]

/** The fields of the workspace store that hold the dashboards' filters. */
export interface FilterFields {
  brandInsightTimeRange: TimeRange
  brandInsightPlatformCode: string
  /** 0 recommendation, 1 comparison, 2 evaluation, -1 all. */
  brandInsightQuestionType: number
  preferenceInsightTimeRange: TimeRange
  preferenceInsightPlatformCode: string
  preferenceInsightQuestionType: number
  emotionTimeRange: TimeRange
  emotionPlatformCode: string
}

const WEEK_S = 7 * 86_400

function lastSevenDays(): TimeRange {
  const now = Math.floor(Date.now() / 1000)
  return [now - WEEK_S, now]
}

export const initialFilterFields = (): FilterFields => ({
  brandInsightTimeRange: lastSevenDays(),
  brandInsightPlatformCode: 'all',
  brandInsightQuestionType: 0,
  preferenceInsightTimeRange: lastSevenDays(),
  preferenceInsightPlatformCode: 'all',
  preferenceInsightQuestionType: -1,
  emotionTimeRange: lastSevenDays(),
  emotionPlatformCode: 'all',
})
