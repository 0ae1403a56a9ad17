import type { KnowledgeHit } from '../../common/knowledge-records'
import { sliceText } from '../../common/slice-text'
import type { KnowledgeRepo } from '../db/knowledge-repo'
import { type KnowledgeSearchHit, searchPassages } from './passage-search'
import type { SemanticSteps } from './semantic-steps'

export interface SearchParameters {
  brandId: string
  query: string
  /** Ignored: no document has tags, and a model that names some wants to find more, not nothing. */
  tags?: string[]
  limit?: number
  maxChunkLength?: number
  /** Lets the model widen the query and reorder the results. */
  semantic?: boolean
  /** With `source`, tells the model proxy which run the requests belong to. */
  runId?: string
  source?: string
}

/** Returns one result per document, with the text of its best chunk. */
export async function searchDocuments(
  repo: KnowledgeRepo,
  model: SemanticSteps,
  { query, limit: wanted = 5, maxChunkLength = 2000, semantic, brandId, runId, source }: SearchParameters,
): Promise<KnowledgeHit[]> {
  const limit = Math.floor(wanted)
  if (limit <= 0) return []

  const usage = { brandId, runId, source }
  const keywords = semantic ? await model.rewriteQuery(query, usage) : []
  const isWidened = keywords.length > 1
  const hitCount = semantic ? Math.max(limit * 5, 50) : limit

  const bestHits = new Map<string, KnowledgeSearchHit>()
  for (const keyword of isWidened ? keywords : [query])
    for (const hit of await searchPassages(repo, brandId, keyword, hitCount))
      if (!bestHits.has(hit.filePath)) bestHits.set(hit.filePath, hit)

  const results = [...bestHits.values()].map(({ filePath, title, content, sourceUrl }) => ({
    id: filePath,
    title,
    tags: [],
    file_path: filePath,
    content_snippet: sliceText(content, 0, maxChunkLength),
    ...(sourceUrl && { source_url: sourceUrl }),
  }))
  return (isWidened ? await model.rerankResults(query, results, usage) : results).slice(0, limit)
}
