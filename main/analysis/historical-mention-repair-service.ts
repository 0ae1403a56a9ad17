import type { SearchResultProd } from '../../common/schemas/answers'
import { type Brand, SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import { log } from '../base/log'
import { AppSettingsRepo } from '../db/app-settings-repo'
import { prepared } from '../db/prepared'
import type { IndexAggregationService } from './index-aggregation-service'
import { isValidAlias, norm } from './names'
import type { AnalysisRepositories } from './repositories'

export const HISTORICAL_MENTION_REPAIR_SETTING_KEY = 'historical_mention_repair_version'
export const TARGET_REPAIR_VERSION = 2
const NAME = '[HistoricalMentionRepairService]'

interface StoredAnswer {
  id: string
  result_content: string | null
  sentiment: number | null
}

/**
 * Older answers rank a brand's individual products, or mention the brand without ranking it. This one-time repair
 * makes them rank the brand itself and then rebuilds the indices.
 */
export class HistoricalMentionRepairService {
  readonly #settings: AppSettingsRepo

  constructor(
    private readonly repositories: AnalysisRepositories,
    private readonly indices: IndexAggregationService,
  ) {
    this.#settings = new AppSettingsRepo(() => repositories.db)
  }

  shouldRepair(): boolean {
    const version = Number.parseInt(this.#settings.get(HISTORICAL_MENTION_REPAIR_SETTING_KEY) ?? '', 10)
    return !(version >= TARGET_REPAIR_VERSION)
  }

  repairAll() {
    log.info(`${NAME} 开始执行品牌级唯一提及历史数据本地修复...`)
    const { db, brandRepo } = this.repositories
    const result = { repairedResultsCount: 0, affectedBrandsCount: 0 }
    db.transaction(() => {
      for (const brand of brandRepo.list()) {
        if (brand.id === SYSTEM_BRAND_ID) continue
        const answers = prepared<[string], StoredAnswer>(
          db,
          `SELECT id, result_content, sentiment FROM search_results
          WHERE brand_id = ? AND status = 'completed' AND completed_at IS NOT NULL`,
        ).all(brand.id)
        for (const answer of answers) this.#repairAnswer(answer, brand)
        result.repairedResultsCount += answers.length
        if (answers.length) result.affectedBrandsCount++
      }
      this.indices.backfillIndices()
      this.#settings.set(HISTORICAL_MENTION_REPAIR_SETTING_KEY, String(TARGET_REPAIR_VERSION))
    })()
    log.info(`${NAME} 历史数据本地修复完成:`, result)
    return result
  }

  #repairAnswer(answer: StoredAnswer, brand: Brand) {
    const { db } = this.repositories
    for (const table of ['search_result_prods', 'search_result_keywords'])
      prepared(
        db,
        `DELETE FROM ${table}
        WHERE search_result_id = ? AND product_id IN (SELECT id FROM brand_products WHERE brand_id = ?)`,
      ).run(answer.id, brand.id)

    const text = (answer.result_content ?? '').toLowerCase()
    const own = this.#findOwnRanking(answer.id, text, brand)
    const hitAliases = brand.aliases.filter(
      alias => alias.trim().length >= 2 && text.includes(alias.toLowerCase()),
    )
    prepared(db, 'UPDATE search_results SET hit_alias = ?, sentiment = ?, updated_at = ? WHERE id = ?').run(
      JSON.stringify(hitAliases),
      own ? (own.sentiment ?? (answer.sentiment || 1)) : 1,
      now(),
      answer.id,
    )
  }

  /**
   * Finds the brand's own ranking, which may be stored under another id, or creates one if the answer mentions the
   * brand.
   */
  #findOwnRanking(
    answerId: string,
    text: string,
    { id, name, aliases }: Brand,
  ): SearchResultProd | undefined {
    const { db, searchResultProdRepo } = this.repositories
    const rankings = prepared<[string], SearchResultProd>(
      db,
      'SELECT * FROM search_result_prods WHERE search_result_id = ? ORDER BY rowid',
    ).all(answerId)
    const own = rankings.find(({ product_id }) => product_id === id)
    if (own) return own

    const names = [name, ...aliases.filter(alias => isValidAlias(alias, name))].filter(known => known !== '')
    const unlinked = rankings.find(
      ({ product_name, competitor_brand_id }) =>
        product_name && !competitor_brand_id && names.some(known => norm(product_name).includes(norm(known))),
    )
    if (unlinked) {
      prepared(
        db,
        'UPDATE search_result_prods SET product_id = ?, competitor_brand_id = NULL, updated_at = ? WHERE id = ?',
      ).run(id, now(), unlinked.id)
      return unlinked
    }

    if (!names.some(known => text.includes(known.toLowerCase()))) return
    return searchResultProdRepo.create({
      search_result_id: answerId,
      product_id: id,
      product_name: name || '品牌自身',
      rank: Math.max(0, ...rankings.map(({ rank }) => rank ?? 0)) + 1,
      sentiment: 1,
    })
  }
}

const now = () => new Date().toISOString()
