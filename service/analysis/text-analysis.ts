import type { DeepAnalysisResult, SentimentKeyword } from '../../common/schemas/deep-analysis'
import { sliceText } from '../../common/slice-text'
import { type AnswerLine, readAnswerLines } from './answer-lines'
import { attributeOpinions } from './attribution'
import { findChannels } from './channels'
import { type Mention, nameFinder } from './names'
import type { Opinion } from './opinion-words'
import type { JobRequest } from './requests'

const SUMMARY_LENGTH = 200
const KEYWORDS_PER_PRODUCT = 10

/** Analyses an answer without a model: which products it names, in which order, and what it says of them. */
export function analyseText({ request, geo_context }: JobRequest): DeepAnalysisResult {
  const { products: candidates, keywords, sources } = request
  const lines = readAnswerLines(request.content)
  const text = lines.map(({ text }) => text.normalize('NFKC')).join('\n')
  const findNames = nameFinder(candidates)

  const ranked = [...new Set(findNames(text).map(({ id }) => id))]
  const opinions = attributeOpinions(lines, findNames)
  return {
    summary: summarise(lines, findNames),
    keywords: keywords.filter(word =>
      text.toLowerCase().includes(word.normalize('NFKC').trim().toLowerCase()),
    ),
    products: ranked.map((id, i) => ({ id, name: candidates.find(c => c.id === id)!.name, rank: i + 1 })),
    sentiments: ranked.map(id => ({ product_id: id, ...sentimentOf(opinions.get(id) ?? []) })),
    channels: findChannels(sources, geo_context?.source_titles ?? {}),
    geo_search_result_id: geo_context?.search_result_id ?? null,
  }
}

/** Praise and blame together are neutral, unless one of them clearly prevails. */
function sentimentOf(opinions: Opinion[]) {
  const praise = opinions.filter(({ isPositive }) => isPositive).length
  const balance = 2 * praise - opinions.length
  const isMixed = praise > 0 && praise < opinions.length
  const keywords = new Map<string, SentimentKeyword>()
  for (const { keyword, isPositive } of opinions)
    keywords.set(keyword, { sentiment: isPositive ? 1 : 2, keyword })
  return {
    sentiment: isMixed && Math.abs(balance) < 2 ? 1 : 1 + Math.sign(balance),
    sentiment_kws: [...keywords.values()].slice(0, KEYWORDS_PER_PRODUCT),
  }
}

/** Returns the first sentence and as many of the sentences that name a product as fit. */
function summarise(lines: AnswerLine[], findNames: (text: string) => Mention[]) {
  const sentences = lines
    .filter(({ cells }) => !cells)
    .flatMap(({ text }) => text.match(/[^。！？!?]+[。！？!?]*/g) ?? [])
  const telling = sentences.filter((sentence, i) => i === 0 || findNames(sentence).length > 0)
  let summary = ''
  for (const sentence of telling) {
    if (summary && summary.length + sentence.length > SUMMARY_LENGTH) break
    summary += /[\p{L}\p{N}]$/u.test(summary) ? `；${sentence}` : sentence
  }
  return sliceText(summary, 0, SUMMARY_LENGTH)
}
