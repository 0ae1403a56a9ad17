import { beijingDateToTimestamp } from '../../common/business-day'
import type { WeightedKeyword } from '../../common/insights'
import type { EmotionIndex } from '../../common/schemas/indices'
import type { EmotionCounters } from '../db/geo-emotion-indices-repo'
import type { KeywordCount } from '../db/search-result-keyword-repo'
import { emotionalScore, percentage } from './rates'

interface Emotions {
  positive: number
  neutral: number
  negative: number
  /** The sum of the positive, neutral and negative counts. */
  feelings: number
  /** The number of dialogues, including those without a sentiment. */
  dialogues: number
}

export const noEmotions: Emotions = { positive: 0, neutral: 0, negative: 0, feelings: 0, dialogues: 0 }

export const sumEmotions = (rows: readonly EmotionCounters[]): Emotions =>
  rows.reduce(
    (sum, row) => ({
      positive: sum.positive + row.positive_count,
      neutral: sum.neutral + row.neutral_count,
      negative: sum.negative + row.negative_count,
      feelings: sum.feelings + row.positive_count + row.neutral_count + row.negative_count,
      dialogues: sum.dialogues + row.related_dialogues,
    }),
    noEmotions,
  )

export const sharesOf = ({ positive, neutral, negative }: Emotions, whole: number) => ({
  positive: percentage(positive, whole),
  neutral: percentage(neutral, whole),
  negative: percentage(negative, whole),
})

export const isOfOnePlatform = ({ platform_code }: EmotionIndex) =>
  platform_code !== 'all' && platform_code !== ''

/** Groups the rows by platform, sorted by platform code. */
export const groupByPlatform = (rows: readonly EmotionIndex[]): [platform: string, rows: EmotionIndex[]][] =>
  [...new Set(rows.map(row => row.platform_code))]
    .sort()
    .map(code => [code, rows.filter(row => row.platform_code === code)])

/** Sums the rows by day, in row order, omitting days without any sentiment. */
export function sumByDay(rows: readonly EmotionIndex[]): Map<string, Emotions> {
  const days = new Map<string, EmotionIndex[]>()
  for (const row of rows) {
    const day = row.record_time.slice(0, 10)
    days.set(day, [...(days.get(day) ?? []), row])
  }
  return new Map(
    Array.from(days, ([day, rows]) => [day, sumEmotions(rows)] as const).filter(
      ([, sum]) => sum.feelings > 0,
    ),
  )
}

/** A platform's trend has a point for each day with its own data and for each padding day. */
export const buildPlatformTrend = (
  dates: readonly string[],
  dataDays: ReadonlyMap<string, Emotions>,
  ownDays: ReadonlyMap<string, Emotions>,
) =>
  dates
    .filter(date => ownDays.has(date) || !dataDays.has(date))
    .map(date => {
      const { positive, negative, feelings } = ownDays.get(date) ?? noEmotions
      return {
        date_time: beijingDateToTimestamp(date),
        positive_rate: percentage(positive, feelings),
        negative_rate: percentage(negative, feelings),
        emotional_score: emotionalScore(positive, negative, feelings),
        ...(!ownDays.has(date) && { no_answers: true as const }),
      }
    })

const MAX_CLOUD_KEYWORDS = 100

/** Returns the keywords by descending weight, with ties sorted by text. */
export function weighKeywords(counts: readonly KeywordCount[]): WeightedKeyword[] {
  const total = counts.reduce((sum, { answers }) => sum + answers, 0)
  return counts
    .map(({ keyword, answers }) => ({ keywords: keyword, weight: percentage(answers, total) }))
    .sort((a, b) => b.weight - a.weight || (a.keywords < b.keywords ? -1 : 1))
    .slice(0, MAX_CLOUD_KEYWORDS)
}
