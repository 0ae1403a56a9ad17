import type { SearchResultKeyword } from '../../common/schemas/answers'
import type { StoredRecord } from '../../common/schemas/forms'
import type { EmotionIndex } from '../../common/schemas/indices'
import { emotionalScore } from './rates'

export type EmotionKey = Pick<EmotionIndex, 'product_id' | 'platform_code' | 'record_time'>
export type SentimentKeyword = Pick<SearchResultKeyword, 'sentiment_type' | 'product_id' | 'keyword'>

const NEUTRAL_SCORE = 5

/** Accumulates answers into one row of the emotion index. */
export class EmotionTally {
  readonly #counts: Pick<
    EmotionIndex,
    'positive_count' | 'neutral_count' | 'negative_count' | 'related_dialogues'
  >
  /** The keywords, grouped by keyword type. */
  readonly #keywords: Record<number, Set<string>>
  #isMerged: boolean

  constructor(
    private readonly key: EmotionKey,
    stored: EmotionIndex | null,
  ) {
    const { positive_count = 0, neutral_count = 0, negative_count = 0, related_dialogues = 0 } = stored ?? {}
    this.#counts = { positive_count, neutral_count, negative_count, related_dialogues }
    this.#keywords = {
      1: new Set(words(stored?.positive_keyword)),
      2: new Set(words(stored?.negative_keyword)),
    }
    this.#isMerged = stored !== null
  }

  add(sentiment: number | null, keywords: readonly SentimentKeyword[]) {
    this.#isMerged ||= this.#counts.related_dialogues > 0
    this.#counts.related_dialogues++
    if (sentiment === 2) this.#counts.positive_count++
    if (sentiment === 1) this.#counts.neutral_count++
    if (sentiment === 0) this.#counts.negative_count++
    for (const { product_id, sentiment_type, keyword } of keywords)
      if (product_id === this.key.product_id)
        for (const word of words(keyword)) this.#keywords[sentiment_type]?.add(word)
  }

  toRow(): Omit<EmotionIndex, keyof StoredRecord> {
    const { positive_count, neutral_count, negative_count } = this.#counts
    const total = positive_count + neutral_count + negative_count
    return {
      ...this.key,
      ...this.#counts,
      emotional_score: total ? emotionalScore(positive_count, negative_count, total) : NEUTRAL_SCORE,
      positive_keyword: this.#joined(1),
      negative_keyword: this.#joined(2),
    }
  }

  /** For a type without keywords, an existing row stores an empty list and a new row stores nothing. */
  #joined(type: number) {
    const keywords = [...this.#keywords[type]!]
    return keywords.length || this.#isMerged ? keywords.join(',') : null
  }
}

const words = (text: string | null | undefined) => (text ?? '').split(',').filter(word => word !== '')
