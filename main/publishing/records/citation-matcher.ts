import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { Database } from 'better-sqlite3'
import { MS_PER_DAY, parseStoredTime } from '../../../common/business-day'
import type { StoredPublishRecord } from '../../../common/publish-records'
import { SYSTEM_BRAND_ID } from '../../../common/schemas/brands'
import { log } from '../../base/log'
import { AppSettingsRepo } from '../../db/app-settings-repo'
import { CitationRepo, type FeatureTable } from '../../db/citation-repo'
import { GeoArticlePublishMatchesRepo, type NewMatch } from '../../db/geo-article-publish-matches-repo'
import { GeoArticlePublishesRepo } from '../../db/geo-article-publishes-repo'
import { matchingFeatures, publishedPage, RecordIndex } from './citation-match'

const DEFAULT_MANUAL_BACKFILL_LOOKBACK_DAYS = 30
export const CITATION_MATCHES_MIGRATION_SETTING_KEY = 'citation_matches_migration_version'
export const TARGET_CITATION_MIGRATION_VERSION = 2
/** An answer cites up to about twenty pages, so the migration yields after about 500 references. */
const ANSWERS_PER_SLICE = 25

const isUserBrand = (brandId: string | undefined): brandId is string =>
  !!brandId && brandId !== SYSTEM_BRAND_ID

/** Links the references of stored answers to the brand's published articles. Linking returns the number of new links. */
export class ArticleCitationMatcher {
  readonly #records: GeoArticlePublishesRepo
  readonly #matches: GeoArticlePublishMatchesRepo
  readonly #citations: CitationRepo
  readonly #settings: AppSettingsRepo
  #isMigrating = false

  constructor(
    private readonly db: Database,
    /** Called when a new answer cites one of the brand's articles. */
    private readonly onCited?: (brandId: string) => void,
  ) {
    this.#records = new GeoArticlePublishesRepo(db)
    this.#matches = new GeoArticlePublishMatchesRepo(db)
    this.#citations = new CitationRepo(db)
    this.#settings = new AppSettingsRepo(() => db)
  }

  linkNewSearchResultRefs(answerId: string) {
    const brandId = this.#citations.findBrandOfAnswer(answerId)
    if (!isUserBrand(brandId)) return 0
    const linked = this.#linkAnswers(brandId, [answerId])
    if (linked) this.onCited?.(brandId)
    return linked
  }

  /** Links a record to the references that were stored before its address became known. */
  linkBackfillPublish(recordId: string) {
    const record = this.#records.get(recordId)
    if (!isUserBrand(record.brand_id) || !record.publish_url) return 0
    const { domain } = publishedPage(record)
    const references = this.#citations.listReferencesOnDomain(record.brand_id, domain, backfillStart(record))
    return this.#store(new RecordIndex([record]).findMatches(references, { ignoreTimeOrder: true }))
  }

  relinkPublishOnUrlChange(recordId: string) {
    return this.db.transaction(() => {
      const { publish_url, title } = this.#records.get(recordId)
      this.#matches.deleteByPublishId(recordId)
      if (!publish_url) return 0
      this.#records.update(recordId, matchingFeatures(publish_url, title))
      return this.linkBackfillPublish(recordId)
    })()
  }

  /** Computes a brand's matches in slices, then replaces the stored ones in one transaction. */
  async rebuildAllMatchesForBrand(brandId: string) {
    if (!isUserBrand(brandId)) return 0
    const records = this.#records.listMatchable(brandId)
    const index = new RecordIndex(records)
    const answerIds = this.#citations.listAnswerIds(brandId)
    const matches: NewMatch[] = []
    for (let start = 0; records.length && start < answerIds.length; start += ANSWERS_PER_SLICE) {
      const references = this.#citations.listReferencesOfAnswers(
        answerIds.slice(start, start + ANSWERS_PER_SLICE),
      )
      matches.push(...index.findMatches(references))
      await yieldToEventLoop()
    }

    // Answers may have been stored, and records added, edited or deleted, between the slices.
    return this.db.transaction(() => {
      const knownUrls = new Map(records.map(({ id, publish_url }) => [id, publish_url]))
      const isUnchanged = new Map(
        this.#records
          .listMatchable(brandId)
          .map(({ id, publish_url }) => [id, knownUrls.get(id) === publish_url]),
      )
      const knownAnswers = new Set(answerIds)
      const newAnswers = this.#citations.listAnswerIds(brandId).filter(id => !knownAnswers.has(id))

      this.#matches.clearAllByBrand(brandId)
      let stored = this.#store(matches.filter(match => isUnchanged.get(match.article_publish_id)))
      for (const [id, unchanged] of isUnchanged) if (!unchanged) stored += this.linkBackfillPublish(id)
      return stored + this.#linkAnswers(brandId, newAnswers)
    })()
  }

  shouldMigrate() {
    const version = Number.parseInt(this.#settings.get(CITATION_MATCHES_MIGRATION_SETTING_KEY) ?? '', 10)
    return Number.isNaN(version) || version < TARGET_CITATION_MIGRATION_VERSION
  }

  /** Recomputes all features and matches. The version is written last, so an interrupted run starts over. */
  async migrateAll({ batchSize = 200 } = {}) {
    const counts = { migratedBrandsCount: 0, matchedPairsCount: 0 }
    if (this.#isMigrating) {
      log.warn('[ArticleCitationMatcher] A migration is already running')
      return counts
    }
    this.#isMigrating = true
    try {
      log.info('[ArticleCitationMatcher] Migration started')
      await this.#rewriteFeatures('geo_article_publishes', batchSize)
      await this.#rewriteFeatures('search_result_refs', batchSize)
      for (const brandId of this.#citations.listBrandIds()) {
        counts.matchedPairsCount += await this.rebuildAllMatchesForBrand(brandId)
        counts.migratedBrandsCount++
        await yieldToEventLoop()
      }
      this.#settings.set(CITATION_MATCHES_MIGRATION_SETTING_KEY, String(TARGET_CITATION_MIGRATION_VERSION))
      log.info('[ArticleCitationMatcher] Migration finished:', counts)
      return counts
    } finally {
      this.#isMigrating = false
    }
  }

  async #rewriteFeatures(table: FeatureTable, limit: number) {
    let afterRowid: number | undefined = 0
    while (afterRowid !== undefined) {
      afterRowid = this.#citations.rewriteFeatures(table, { afterRowid, limit }, matchingFeatures)
      await yieldToEventLoop()
    }
  }

  #linkAnswers(brandId: string, answerIds: string[]) {
    const references = this.#citations.listReferencesOfAnswers(answerIds)
    if (!references.length) return 0
    return this.#store(new RecordIndex(this.#records.listMatchable(brandId)).findMatches(references))
  }

  #store(matches: NewMatch[]) {
    return this.#matches.createBatch(matches).length
  }
}

/** Returns the earliest storing time of the references that a backfill considers, as text to compare with. */
function backfillStart({ source, created_at, publish_date }: StoredPublishRecord) {
  // A placement's creation time is the service's, while references have the time of this computer.
  if (source === 'toumei') return publish_date && publish_date < created_at ? publish_date : created_at
  if (source === 'direct') return publish_date ?? created_at
  // A date without a time sorts before every time of that day.
  const start = parseStoredTime(created_at) - DEFAULT_MANUAL_BACKFILL_LOOKBACK_DAYS * MS_PER_DAY
  return new Date(start).toISOString().slice(0, 10)
}
