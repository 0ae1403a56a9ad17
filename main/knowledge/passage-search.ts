import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '../../common/error-message'
import { sliceText } from '../../common/slice-text'
import { log } from '../base/log'
import type { KnowledgeRepo, PassageRow, RankedChunk, WordCount } from '../db/knowledge-repo'
import { escapeRegExp } from './line-matcher'

const SHORTEST_INDEXED_WORD = 3
const CHUNKS_PER_SLICE = 500
const MOST_WORDS = 30
/** How many bytes a chunk has on average. A longer one has to name a word more often to be as good. */
const TYPICAL_LENGTH = 3000
/** Documents are equally good when their scores differ by less than this share. */
const TOLERANCE = 0.1
/** A document with a smaller share of the best score has little more than the brand's name in common with the query. */
const LEAST_SHARE = 1 / 4
const CONTEXT_LENGTH = 50
const SNIPPET_LENGTH = 200

/** A document's best chunk. The snippet has the words of the query between "<mark>" and "</mark>". */
export type KnowledgeSearchHit = PassageRow & { snippet: string }

/**
 * Finds the documents with a chunk that contains every word of the query or, when there are none, those that come
 * nearest, and those that it names. The best come first, and among equally good ones the newest. Never fails.
 */
export async function searchPassages(
  repo: KnowledgeRepo,
  brandId: string,
  query: string,
  limit = 20,
): Promise<KnowledgeSearchHit[]> {
  const words = wordsOf(query)
  if (!words.length) return []
  let chunks: RankedChunk[] = []
  try {
    if (words.every(word => word.length >= SHORTEST_INDEXED_WORD)) chunks = repo.matchWords(brandId, words)
  } catch (error) {
    log.warn(`[DocumentIndexer] FTS5 search error: ${errorMessage(error)}`)
  }
  try {
    if (!chunks.length) chunks = await findByText(repo, brandId, words)
    const found = withNamed(chunks, repo.matchNames(brandId, words))
    const numbers = newestOfBest(found).map(({ number }) => number)
    return repo.passages(numbers.slice(0, limit)).map(row => ({
      ...row,
      snippet: extractSnippet(row.content, words, SNIPPET_LENGTH),
    }))
  } catch (error) {
    log.warn(`[DocumentIndexer] LIKE fallback search error: ${errorMessage(error)}`)
    return []
  }
}

/** Adds the documents that the query names. One that was found by its text, too, keeps its best chunk. */
function withNamed(chunks: RankedChunk[], named: RankedChunk[]) {
  const byDocument = new Map(chunks.map(chunk => [chunk.document, chunk]))
  for (const chunk of named) {
    const found = byDocument.get(chunk.document) ?? chunk
    byDocument.set(chunk.document, { ...found, score: Math.max(found.score, chunk.score) })
  }
  return [...byDocument.values()]
}

/** Models also write quotes, commas and operators, which are not in the documents. */
function wordsOf(query: string) {
  const words = query
    .replace(/\b(?:AND|OR|NOT)\b/g, ' ')
    .match(/[^\s"'“”‘’「」『』《》【】()（）[\],，、;；:：|/?？!！。*]+/g)
  return [...new Set(words)].slice(0, MOST_WORDS)
}

/** Chinese words are written without spaces, and most have two characters: "怎么退货" asks for "退货". */
function piecesOf(word: string) {
  const runs = word.match(/\p{Script=Han}{2,}|[^\p{Script=Han}]{2,}/gu) ?? []
  return runs.flatMap(run => (/\p{Script=Han}/u.test(run) ? pairsOf([...run]) : run))
}

const pairsOf = (characters: string[]) => characters.slice(1).map((last, index) => characters[index] + last)

/** The index has no words of one or two characters, so this reads the texts, in slices that do not block the process. */
async function findByText(repo: KnowledgeRepo, brandId: string, words: string[]) {
  const wanted = [...new Set([...words, ...words.flatMap(piecesOf)])].slice(0, MOST_WORDS)
  const counts: WordCount[] = []
  for (let after = 0; after < repo.lastChunkNumber(); after += CHUNKS_PER_SLICE) {
    for (const count of repo.countWords(brandId, wanted, { after, upTo: after + CHUNKS_PER_SLICE }))
      counts.push(count)
    await nextTurn()
  }
  const chunks = chunksOf(counts)
  // What a name adds to a document must not keep others from being found.
  const texts = chunksOf(counts.filter(({ count }) => count > 0))
  const isComplete = (chunk: WordCount[]) => words.every(word => chunk.some(count => count.word === word))
  if (texts.some(isComplete)) return bestOfDocuments(chunks.filter(isComplete))
  const least = Math.max(...bestOfDocuments(texts).map(({ score }) => score)) * LEAST_SHARE
  return bestOfDocuments(chunks).filter(({ score }) => score >= least)
}

const chunksOf = (counts: WordCount[]) => [...Map.groupBy(counts, ({ number }) => number).values()]

/** Scores chunks as the index does (BM25): rare words count more, and each repetition less than the one before. */
function bestOfDocuments(chunks: WordCount[][]) {
  const chunksWith = Map.groupBy(chunks.flat(), ({ word }) => word)
  const best = new Map<number, RankedChunk>()
  for (const counts of chunks) {
    const [{ number, document, modifiedAt, bytes }] = counts
    const norm = 1.2 * (0.25 + (0.75 * bytes) / TYPICAL_LENGTH)
    const score = counts.reduce((sum, { word, count: countInText, countInName }) => {
      const count = countInText + countInName
      const matches = chunksWith.get(word)!.length
      const rarity = Math.log(1 + (chunks.length - matches + 0.5) / (matches + 0.5))
      return sum + (rarity * count) / (count + norm)
    }, 0)
    if (score > (best.get(document)?.score ?? 0)) best.set(document, { number, document, modifiedAt, score })
  }
  return [...best.values()]
}

/** Sorts by score and then, within each group of equally good chunks, by time. */
function newestOfBest(chunks: RankedChunk[]) {
  let bestOfGroup = Infinity
  return chunks
    .sort((a, b) => b.score - a.score)
    .map(chunk => {
      if (chunk.score <= bestOfGroup * (1 - TOLERANCE)) bestOfGroup = chunk.score
      return { ...chunk, bestOfGroup }
    })
    .sort((a, b) => b.bestOfGroup - a.bestOfGroup || (b.modifiedAt ?? 0) - (a.modifiedAt ?? 0))
}

/** Returns the text around the first term that occurs, with all terms marked. */
export function extractSnippet(text: string, terms: string[], maxLength: number): string {
  const patterns = terms.map(escapeRegExp)
  const anchor = patterns.map(pattern => new RegExp(pattern, 'i').exec(text)).find(Boolean)
  if (!anchor) return text.length <= maxLength ? text : `${sliceText(text, 0, maxLength)}...`

  const start = Math.max(0, anchor.index - CONTEXT_LENGTH)
  const end = anchor.index + anchor[0].length + CONTEXT_LENGTH
  const marked = sliceText(text, start, end).replace(new RegExp(patterns.join('|'), 'gi'), '<mark>$&</mark>')
  return `${start > 0 ? '...' : ''}${marked}${end < text.length ? '...' : ''}`
}
