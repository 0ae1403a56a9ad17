import type { CompetitorEmotions, EmotionTrend, KeywordCloud, TimePoint } from '../../../common/insights'
import { getPlatformName } from '../../../common/platform-names'
import { formatBeijingTimestamp } from '../../kit/format'
import { text } from '../../texts'
import { chartColor } from '../charts/chart-parts'
import { type CloudWord, relativeWeights } from '../charts/cloud-layout'
import type { TrendSeries } from '../charts/trend-data'
import { EMOTIONS, type KeywordEmotion, NEGATIVE, POSITIVE } from './emotions'

const t = text('workspace')

const toDayPoint = ({ date_time, ...point }: TimePoint) => ({
  ...point,
  date_time: formatBeijingTimestamp(date_time, 'YYYY/MM/DD'),
})

/** Returns each platform's score when the reply covers all platforms, and otherwise the two shares in percent. */
export function toTrendSeries(trend: EmotionTrend | undefined): {
  series: TrendSeries[]
  isPercent: boolean
} {
  if (trend?.platform_trends?.length) {
    const series = trend.platform_trends.map(({ platform, items }, index) => ({
      name: getPlatformName(platform),
      color: chartColor(index),
      points: items.map(({ date_time, emotional_score, no_answers }) =>
        toDayPoint({ date_time, no_answers, rate: emotional_score }),
      ),
    }))
    return { series, isPercent: false }
  }
  const series = [EMOTIONS[POSITIVE], EMOTIONS[NEGATIVE]].map(({ name, color }) => ({
    name: t(`AIEmotionAnalysis.dashboard.${name}EmotionRatio`),
    color,
    points: trend?.[name].items.map(toDayPoint) ?? [],
  }))
  return { series: series.filter(({ points }) => points.length), isPercent: true }
}

/** The heaviest word is opaque and the lightest half transparent. */
export function toCloudWords(cloud: KeywordCloud | undefined, emotion: KeywordEmotion): CloudWord[] {
  const { name, color } = EMOTIONS[emotion]
  const keywords = cloud?.[`${name}_keywords`] ?? []
  const shares = relativeWeights(keywords)
  return keywords.map(({ keywords: word, weight }, index) => ({
    word,
    weight,
    color: `color-mix(in srgb, ${color} ${Math.round(50 + 50 * shares[index])}%, transparent)`,
  }))
}

export interface RankSort {
  key: 'positive' | 'negative'
  direction: 'asc' | 'desc'
}

export type RankRow = CompetitorEmotions['items'][number] & { rank: number }

/** Sorts and numbers the brands. Equal shares keep their order in both directions. */
export function toRankRows(brands: CompetitorEmotions['items'], sort: RankSort | undefined): RankRow[] {
  const rows = [...brands]
  if (sort) rows.sort((a, b) => (a[sort.key] - b[sort.key]) * (sort.direction === 'asc' ? 1 : -1))
  return rows.map((row, index) => ({ ...row, rank: index + 1 }))
}

/** Cuts a name to an estimated width in pixels, always reserving room for the three dots. */
export function truncateName(name: string, maxWidth: number, fontSize = 12) {
  let width = 3 * 0.55 * fontSize
  let head = ''
  for (const character of name) {
    width += (/[\u4e00-\u9fa5]/.test(character) ? 0.95 : 0.55) * fontSize
    if (width > maxWidth) return `${head}...`
    head += character
  }
  return name
}
