import { BRAND_FIGURES, type BrandFigureField } from '../../../common/brand-figures'
import { formatNumber } from '../../kit/format'
import { text } from '../../texts'
import { formatPercent } from '../charts/chart-parts'

const t = text('workspace')

interface Card {
  /** Names the card in usage events. */
  type: string
  /** The default is the figure's name. */
  chartTitle?: string
  /** It is shown on a question mark after the name. */
  explanation?: string
}

const CARDS: Record<BrandFigureField, Card> = {
  brand_mentions: { type: 'mentionCount', chartTitle: t('bi.chartTitle.mentionCount') },
  brand_mention_rate: {
    type: 'mentionRate',
    chartTitle: t('bi.chartTitle.mentionRate'),
    explanation: t('bi.mentionRateTooltip'),
  },
  top_mind_rate: { type: 'firstMentionRate' },
  ai_recommend_rate: { type: 'aiRecommendRate' },
}

export const METRIC_CARDS = BRAND_FIGURES.map(figure => ({
  ...figure,
  ...CARDS[figure.field],
  format: 'of' in figure ? formatPercent : formatNumber,
  isRate: 'of' in figure,
}))

export type Metric = (typeof METRIC_CARDS)[number]
