import { LLM_CONFIG } from '../../common/agent/llm-config'
import { errorMessage } from '../../common/error-message'
import type { KnowledgeHit } from '../../common/knowledge-records'
import { authenticatedFetch } from '../accounts/service-client'
import { log } from '../base/log'
import { buildRerankUserMessage, RERANK_SYSTEM_PROMPT, REWRITE_SYSTEM_PROMPT } from './semantic-prompts'

const REPLY_TIMEOUT_MS = 10_000
const MAX_EXPANSIONS = 5
const MAX_RESULTS_FOR_LLM = 20

const REWRITE = { name: 'rewrite', prompt: REWRITE_SYSTEM_PROMPT, temperature: 0.3, max_tokens: 200 }
const RERANK = { name: 'rerank', prompt: RERANK_SYSTEM_PROMPT, temperature: 0.1, max_tokens: 500 }

interface Usage {
  brandId?: string
  runId?: string
  source?: string
}

export interface SemanticDependencies {
  userDataDir: string
  trackSslAnomaly(error: unknown, domain: string): unknown
}

/** The two model requests of a semantic search. Neither fails: each falls back to what it was given. */
export class SemanticSteps {
  readonly #dependencies: SemanticDependencies

  constructor(dependencies: SemanticDependencies) {
    this.#dependencies = dependencies
  }

  /** Returns up to five keywords with a meaning close to the query's. */
  async rewriteQuery(query: string, usage: Usage): Promise<string[]> {
    const trimmed = query.trim()
    if (!trimmed) return []
    try {
      const reply = await this.#askForJson(REWRITE, trimmed, usage)
      // The request demands a JSON object, so the list usually comes wrapped in one property.
      const candidates = Array.isArray(reply) ? [reply] : Object.values(reply ?? {})
      const keywords = candidates.map(textsOf).find(texts => texts.length)
      if (!keywords) throw new Error('Unexpected LLM response format')
      return keywords.slice(0, MAX_EXPANSIONS)
    } catch (error) {
      log.warn(`[QueryRewriter] ${errorMessage(error)}, falling back to original query`)
      return [trimmed]
    }
  }

  /** Returns the results in the model's order, without those that it leaves out. */
  async rerankResults(query: string, results: KnowledgeHit[], usage: Usage): Promise<KnowledgeHit[]> {
    if (results.length < 2) return results
    const shown = results.slice(0, MAX_RESULTS_FOR_LLM)
    try {
      const ranked = (await this.#askForJson(RERANK, buildRerankUserMessage(query, shown), usage))?.ranked
      if (!Array.isArray(ranked)) throw new Error("LLM response missing 'ranked' array")
      const reordered = [...new Set(ranked)].filter(Number.isInteger).flatMap(index => shown[index] ?? [])
      if (!reordered.length) throw new Error('No valid indices in LLM response')
      log.info(`[SemanticReranker] Reranked ${results.length} results → ${reordered.length} results`)
      return reordered
    } catch (error) {
      log.warn(`[SemanticReranker] ${errorMessage(error)}, falling back to original order`)
      return results
    }
  }

  async #askForJson(
    step: typeof REWRITE,
    message: string,
    usage: Usage,
  ): Promise<Record<string, unknown> | null> {
    const reply = await this.#post(step, message, usage)
    if (!reply.ok) throw new Error(`LLM request failed: ${reply.status} ${reply.statusText}`)
    const completion = (await reply.json()) as { choices?: { message?: { content?: string } }[] }
    const content = completion.choices?.[0]?.message?.content
    if (!content) throw new Error('LLM returned empty content')
    try {
      return JSON.parse(content)
    } catch {
      throw new Error('Failed to parse LLM JSON response')
    }
  }

  /** The timeout ends when the reply's headers arrive. */
  async #post({ name, prompt, ...sampling }: typeof REWRITE, message: string, usage: Usage) {
    const { userDataDir, trackSslAnomaly } = this.#dependencies
    const timeout = new AbortController()
    const timer = setTimeout(() => timeout.abort(), REPLY_TIMEOUT_MS)
    try {
      return await authenticatedFetch(`${LLM_CONFIG.PROXY_URL}/chat/completions`, {
        method: 'POST',
        userDataPath: userDataDir,
        signal: timeout.signal,
        json: {
          model: LLM_CONFIG.MODEL_NAME,
          messages: [
            { role: 'system', content: prompt },
            { role: 'user', content: message },
          ],
          ...sampling,
          response_format: { type: 'json_object' },
          velmora_run_id: usage.runId,
          velmora_usage_source: usage.source,
          velmora_brand_id: usage.brandId,
        },
      })
    } catch (error) {
      trackSslAnomaly(error, LLM_CONFIG.PROXY_URL)
      throw timeout.signal.aborted
        ? new Error(`LLM ${name} timed out after ${REPLY_TIMEOUT_MS / 1000}s`)
        : error
    } finally {
      clearTimeout(timer)
    }
  }
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(element => typeof element === 'string' && element.trim()) : []
