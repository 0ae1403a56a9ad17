import { formatNumber } from '../../kit/format'
import { text } from '../../texts'
import { formatPercent } from '../charts/chart-parts'

const t = text('workspace')

/** `field` names both the overview's value and its trend series; the comparison list is `competitors`. */
export const METRIC_CARDS = [
  {
    type: 'mentionCount',
    field: 'brand_mentions',
    competitors: 'competitor_mentions',
    format: formatNumber,
    explanation: undefined,
  },
  {
    type: 'mentionRate',
    field: 'brand_mention_rate',
    competitors: 'competitor_mention_rate',
    format: formatPercent,
    explanation: t('bi.mentionRateTooltip'),
  },
  {
    type: 'firstMentionRate',
    field: 'top_mind_rate',
    competitors: 'competitor_top_mind_rate',
    format: formatPercent,
    explanation: undefined,
  },
  {
    type: 'aiRecommendRate',
    field: 'ai_recommend_rate',
    competitors: 'competitor_ai_recommend_rate',
    format: formatPercent,
    explanation: undefined,
  },
] as const

export type Metric = (typeof METRIC_CARDS)[number]
