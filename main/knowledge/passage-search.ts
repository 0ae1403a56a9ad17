import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '../../common/error-message'
import { sliceText } from '../../common/slice-text'
import { log } from '../base/log'
import type { KnowledgeRepo, PassageRow } from '../db/knowledge-repo'
import { escapeRegExp } from './line-matcher'

const SHORTEST_INDEXED_TERM = 3
const CHUNKS_PER_SLICE = 1000
const CONTEXT_LENGTH = 50
const SNIPPET_LENGTH = 200

/** A document's best chunk that contains every term. The snippet has the terms between "<mark>" and "</mark>". */
export type KnowledgeSearchHit = PassageRow & { snippet: string }

/** Finds documents by the trigram index, or by their text where the index cannot answer. Never fails. */
export async function searchPassages(
  repo: KnowledgeRepo,
  brandId: string,
  query: string,
  limit = 20,
): Promise<KnowledgeSearchHit[]> {
  const terms = query.split(/\s+/).filter(Boolean)
  if (!terms.length) return []
  const withSnippet = (row: PassageRow) => ({
    ...row,
    snippet: extractSnippet(row.content, terms, SNIPPET_LENGTH),
  })
  try {
    const isIndexed = terms.every(term => term.length >= SHORTEST_INDEXED_TERM)
    const rows = isIndexed ? repo.matchPassages(brandId, terms, limit) : []
    if (rows.length) return rows.map(withSnippet)
  } catch (error) {
    log.warn(`[DocumentIndexer] FTS5 search error: ${errorMessage(error)}`)
  }
  try {
    return (await scanInSlices(repo, brandId, terms, limit)).map(withSnippet)
  } catch (error) {
    log.warn(`[DocumentIndexer] LIKE fallback search error: ${errorMessage(error)}`)
    return []
  }
}

/** Most Chinese words have two characters, so this scan is common and must not block the main process. */
async function scanInSlices(repo: KnowledgeRepo, brandId: string, terms: string[], limit: number) {
  const firstOfDocument = new Map<string, PassageRow>()
  for (let after = 0; after < repo.lastChunkNumber(); after += CHUNKS_PER_SLICE) {
    for (const row of repo.scanPassages(brandId, terms, { after, upTo: after + CHUNKS_PER_SLICE })) {
      if (!firstOfDocument.has(row.filePath)) firstOfDocument.set(row.filePath, row)
      if (firstOfDocument.size === limit) return [...firstOfDocument.values()]
    }
    await nextTurn()
  }
  return [...firstOfDocument.values()]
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
