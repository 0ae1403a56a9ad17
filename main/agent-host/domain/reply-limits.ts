// Shortens query results so that they fit into a model's context. Every function returns a copy.

import type { KeywordCloud, WeightedKeyword } from '../../../common/insights'
import { sliceText } from '../../../common/slice-text'
import { isRecord } from '../../../common/unknown-values'

const MAX_DATA_POINTS = 30
const MAX_KEYWORD_COUNT = 50
const MAX_TEXT_LENGTH = 500

const isTimeSeriesArray = ([first]: unknown[]) => isRecord(first) && 'date_time' in first && 'rate' in first

/** Keeps evenly spaced points of every long daily series, at any depth. */
export function sampleTimeSeries<Value>(value: Value): Value {
  const sample = (value: unknown): unknown => {
    if (!isRecord(value)) return value
    if (!Array.isArray(value))
      return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, sample(field)]))
    if (!isTimeSeriesArray(value)) return value.map(sample)
    const step = Math.ceil(value.length / MAX_DATA_POINTS)
    return value.filter((_, index) => index % step === 0)
  }
  return sample(value) as Value
}

const heaviest = (keywords: WeightedKeyword[]) =>
  keywords.toSorted((a, b) => b.weight - a.weight).slice(0, MAX_KEYWORD_COUNT)

export const truncateKeywordCloud = (cloud: KeywordCloud): KeywordCloud => ({
  positive_keywords: heaviest(cloud.positive_keywords),
  negative_keywords: heaviest(cloud.negative_keywords),
})

export function truncateText(text: string | null | undefined): string | null {
  if (!text) return null
  return text.length > MAX_TEXT_LENGTH ? `${sliceText(text, 0, MAX_TEXT_LENGTH)}...[truncated]` : text
}
