import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { KnowledgeHit } from '../../common/knowledge-records'
import { log } from '../log'
import { getUsageContext } from '../usage-context'
import { defineTool } from './define-tool'

const FENCE = '```'

/** A price list's first passage reads like a complete table. */
const EXCERPT_HINT =
  'Each snippet is one passage of its document. Read the file before you compare, count or look for the highest value.'

export const knowledgeSearch = defineTool({
  name: 'knowledge_search',
  description:
    "Search the brand's knowledge base by full-text search (FTS5 with the trigram tokenizer, which matches 3-character substrings) and by document names. Use it to find brand knowledge, product information, competitor analysis, brand rules, experience, GEO content and source material. Each result has a content snippet and a file path for further reading.",
  schema: z.object({
    query: z.string().describe('The keywords to search for'),
    tags: z
      .array(z.string())
      .optional()
      .describe('An optional filter by tags, such as 品牌, 产品, 竞品, 经验, 文章, 素材'),
    limit: z.number().default(5).describe('The maximum number of results'),
  }),
  async call(args, { send, brandId }) {
    const usage = getUsageContext()
    if (!usage) log.warn('[knowledge_search] missing usage context; creating isolated knowledge_search run')
    const hits = await send<KnowledgeHit[]>('knowledgeSearch', {
      ...args,
      brandId,
      runId: usage?.run_id ?? randomUUID(),
      source: usage?.source ?? 'knowledge_search',
    })
    return hits.length
      ? [...hits.map(describeHit), EXCERPT_HINT].join('\n---\n')
      : 'No matching knowledge found.'
  },
  describeFailure: message => `Search failed: ${message}`,
})

const describeHit = ({ title, tags, content_snippet, file_path }: KnowledgeHit, index: number) =>
  `**${index + 1}. ${title}**
Tags: ${tags.join(', ') || 'none'}
${FENCE}
${content_snippet}
${FENCE}
Path: ${file_path}
`
