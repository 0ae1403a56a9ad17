import type { SearchResult } from '../../common/schemas/answers'
import type { BrandIndex, EmotionIndex, PreferenceIndex } from '../../common/schemas/indices'
import { type EmotionKey, EmotionTally, type SentimentKeyword } from './emotion-tally'

/** The data that the indices need from one answer. */
export interface AnalysedAnswer
  extends Pick<SearchResult, 'product_id' | 'platform_code' | 'question_type' | 'sentiment'> {
  /** Sorted by rank, with unranked entries first. */
  rankings: Ranking[]
  /** The content channel of each reference that has one. */
  citedChannels: string[]
  keywords: SentimentKeyword[]
}

export interface Ranking {
  /** The id of the brand or of one of its competitors. */
  subjectId: string
  rank: number | null
  sentiment: number | null
}

interface Mention {
  /** The id that the row is stored under: the brand's, or the competitor's own. */
  ownerId: string
  subjectId: string
  /** Undefined when the subject is not mentioned, null when it is mentioned without a rank. */
  rank: number | null | undefined
  conversations: number
}

type Counted<Row> = Omit<Row, 'id' | 'created_at' | 'updated_at'>

/**
 * Accumulates answers into the index rows of one business day of a brand. Each answer counts for its own platform and
 * for the all-platform total. Rows are built without spread syntax, which is many times slower. An answer replaces the
 * rows that it changes, so that the compiler notices a counter that nothing counts.
 */
export class IndexCounts {
  readonly #mentionRows = new RowTable<Counted<BrandIndex>>()
  readonly #citationRows = new RowTable<Counted<PreferenceIndex>>()
  readonly #emotionTallies = new RowTable<EmotionTally>()

  constructor(
    readonly brandId: string,
    readonly day: string,
    /** Looks up the stored row that emotions are added to. */
    private readonly findStored: (key: EmotionKey) => EmotionIndex | null = () => null,
  ) {}

  get mentions() {
    return this.#mentionRows.rows
  }

  get citations() {
    return this.#citationRows.rows
  }

  get emotions() {
    return this.#emotionTallies.rows.map(tally => tally.toRow())
  }

  add(answer: AnalysedAnswer) {
    const question_type = answer.question_type ?? 0
    const mentions = mentionsIn(answer, this.brandId)
    const references = new Map<string, number>()
    for (const id of answer.citedChannels) references.set(id, (references.get(id) ?? 0) + 1)
    for (const platform_code of [answer.platform_code, 'all']) {
      const dimension = { platform_code, question_type }
      this.#addMentions(mentions, dimension)
      this.#addCitations(references, dimension)
      this.#addEmotions(answer, platform_code)
    }
  }

  #addMentions(mentions: readonly Mention[], dimension: Dimension) {
    const rows = this.#mentionRows.of(dimension)
    for (const { ownerId, subjectId, rank, conversations } of mentions) {
      const row = rows.get(subjectId)
      const mentioned = rank === undefined ? 0 : 1
      rows.set(subjectId, {
        brand_id: ownerId,
        product_id: subjectId,
        platform_code: dimension.platform_code,
        question_type: dimension.question_type,
        record_date: this.day,
        conversation_total_count: (row?.conversation_total_count ?? 0) + conversations,
        mention_total_count: (row?.mention_total_count ?? 0) + mentioned,
        related_dialogues: (row?.related_dialogues ?? 0) + mentioned,
        top_mention_count: (row?.top_mention_count ?? 0) + (rank === 1 ? 1 : 0),
        top_three_mention_count: (row?.top_three_mention_count ?? 0) + (rank != null && rank <= 3 ? 1 : 0),
      })
    }
  }

  #addCitations(references: ReadonlyMap<string, number>, dimension: Dimension) {
    const rows = this.#citationRows.of(dimension)
    for (const [id, count] of references) {
      const row = rows.get(id)
      rows.set(id, {
        brand_id: this.brandId,
        content_channel_id: id,
        platform_code: dimension.platform_code,
        question_type: dimension.question_type,
        record_date: this.day,
        ref_website_count: (row?.ref_website_count ?? 0) + count,
        conversation_total_count: (row?.conversation_total_count ?? 0) + 1,
      })
    }
  }

  /** Each ranking counts separately, even when two refer to the same subject. */
  #addEmotions({ rankings, sentiment, keywords }: AnalysedAnswer, platform_code: string) {
    const tallies = this.#emotionTallies.of({ platform_code })
    for (const ranking of rankings) {
      const tally = getOrCreate(tallies, ranking.subjectId, () => {
        const key = { product_id: ranking.subjectId, platform_code, record_time: this.day }
        return new EmotionTally(key, this.findStored(key))
      })
      tally.add(ranking.sentiment ?? sentiment, keywords)
    }
  }
}

/**
 * A product's row counts the brand's mentions in the answers to that product's questions. A competitor counts once
 * per answer and has no conversations of its own: its rates are based on the brand's conversations.
 */
function mentionsIn({ product_id, rankings }: AnalysedAnswer, brandId: string): Mention[] {
  const own = rankings.find(({ subjectId }) => subjectId === brandId)
  const ofBrand = (subjectId: string) => ({ ownerId: brandId, subjectId, rank: own?.rank, conversations: 1 })
  const competitorRanks = new Map<string, number | null>()
  for (const { subjectId, rank } of rankings)
    if (subjectId !== brandId) competitorRanks.set(subjectId, competitorRanks.get(subjectId) ?? rank)
  return [
    ofBrand(brandId),
    ...(product_id ? [ofBrand(product_id)] : []),
    ...Array.from(competitorRanks, ([id, rank]) => ({ ownerId: id, subjectId: id, rank, conversations: 0 })),
  ]
}

interface Dimension {
  platform_code: string
  question_type: number
}

/** Holds rows by platform and question type, and within those by subject. */
class RowTable<Row> {
  readonly #byDimension = new Map<string, Map<string, Row>>()

  of({ platform_code, question_type }: Partial<Dimension>): Map<string, Row> {
    return getOrCreate(this.#byDimension, `${platform_code} ${question_type}`, () => new Map())
  }

  get rows(): Row[] {
    return [...this.#byDimension.values()].flatMap(rows => [...rows.values()])
  }
}

function getOrCreate<Value>(map: Map<string, Value>, key: string, create: () => Value): Value {
  let value = map.get(key)
  if (value === undefined) map.set(key, (value = create()))
  return value
}
