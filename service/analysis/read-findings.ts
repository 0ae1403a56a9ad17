import { z } from 'zod'
import { parseJson } from '../../common/parse-json'
import { ModelError } from '../providers/model-request'

/** Drops the items that can't be read. A list that is missing counts as empty. */
const listOf = <T>(item: z.ZodType<T>) =>
  z
    .array(z.unknown())
    .nullish()
    .transform(items => (items ?? []).flatMap(value => item.safeParse(value).data ?? []))

/**
 * Reads "正面", "中性" and "负面", or their English words. The application's own numbers differ between products and
 * words.
 */
const toneSchema = z.preprocess(
  text => ({ 正: 'positive', 中: 'neutral', 负: 'negative' })[String(text).trim()[0]] ?? text,
  z.enum(['positive', 'neutral', 'negative']),
)
const ofProduct = { negative: 0, neutral: 1, positive: 2 }
const ofWord = { positive: 1, negative: 2 }

const wordSchema = z.object({ sentiment: toneSchema, keyword: z.string().min(1) })

const findingsSchema = z.object({
  summary: z.string(),
  brands: listOf(z.string()).catch([]),
  // A product without a rank comes last. With the rank null or 0, the model says that the answer lacks the product.
  products: listOf(
    z.object({
      id: z.coerce.string().optional(),
      name: z.string().optional().catch(undefined),
      rank: z.coerce
        .number()
        .catch(Infinity)
        .refine(rank => rank > 0),
    }),
  ),
  sentiments: listOf(
    z.object({
      product_id: z.coerce.string(),
      sentiment: toneSchema.transform(tone => ofProduct[tone]),
      sentiment_kws: listOf(wordSchema).transform(words =>
        words.flatMap(({ sentiment, keyword }) =>
          sentiment === 'neutral' ? [] : { sentiment: ofWord[sentiment], keyword },
        ),
      ),
    }),
  ),
  keywords: listOf(z.string()),
})

/** Reads the model's JSON, which may stand in a code block or between remarks. */
export function readFindings(text: string) {
  const start = text.indexOf('{')
  for (let end = text.lastIndexOf('}'); end > start; end = text.lastIndexOf('}', end - 1)) {
    const findings = findingsSchema.safeParse(parseJson(text.slice(start, end + 1))).data
    if (findings) return findings
  }
  throw new ModelError('unreadable', '分析模型没有按要求的格式回答')
}
