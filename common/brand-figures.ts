import type { MentionCounts } from './schemas/indices'

export interface BrandFigure {
  /** Names the figure and its daily series in the overview. */
  field: string
  /** Names the list that compares the brand with its competitors. */
  ranking: string
  /** What the dashboard and the agent call it. */
  name: string
  /** Explains the figure to the agent, which explains it to the user. */
  meaning: string
  counter: keyof MentionCounts
  /** Makes the figure a rate: the percentage that `counter` is of this one. */
  of?: keyof MentionCounts
}

/** The figures of the brand dashboard, in display order. */
export const BRAND_FIGURES = [
  {
    field: 'brand_mentions',
    ranking: 'competitor_mentions',
    name: '品牌提及数',
    meaning: '提到品牌或旗下产品的回答数',
    counter: 'mention_total_count',
  },
  {
    field: 'brand_mention_rate',
    ranking: 'competitor_mention_rate',
    name: '品牌提及率',
    meaning: '提及数 ÷ 对话数',
    counter: 'mention_total_count',
    of: 'conversation_total_count',
  },
  {
    field: 'top_mind_rate',
    ranking: 'competitor_top_mind_rate',
    name: '首位推荐率',
    meaning: '提到品牌的回答中，品牌排第一的比例',
    counter: 'top_mention_count',
    of: 'mention_total_count',
  },
  {
    field: 'ai_recommend_rate',
    ranking: 'competitor_ai_recommend_rate',
    name: '前三推荐率',
    meaning: '提到品牌的回答中，品牌排进前三的比例',
    counter: 'top_three_mention_count',
    of: 'mention_total_count',
  },
] as const satisfies BrandFigure[]

export type BrandFigureField = (typeof BRAND_FIGURES)[number]['field']
export type BrandRanking = (typeof BRAND_FIGURES)[number]['ranking']
