import { STATIC_FALLBACK_INDUSTRIES } from '../../../common/industries'
import type { IndustryDictionary } from '../../../common/media-delivery'
import { serviceAddress } from '../../accounts/service-address'
import { authenticatedFetchJson } from '../../accounts/service-client'
import { log } from '../../base/log'
import type { AppSettingsRepo } from '../../db/app-settings-repo'
import { hasFailureCode } from './media-proxy'

const CACHE_KEY = 'media_delivery_industries_cache_v2'
const TTL_MS = 86_400_000

/** The service's industries, cached for a day. A stale copy is served while a fresh one is fetched. */
export class IndustryDictionaryService {
  #cached?: IndustryDictionary
  #fetching?: Promise<IndustryDictionary>

  constructor(
    private readonly settings: AppSettingsRepo,
    private readonly userDataDir: string,
  ) {}

  /** Never rejects: without the service it returns the last copy, or else the built-in dictionary. */
  async getIndustries(forceRefresh = false): Promise<IndustryDictionary> {
    if (!isFresh(this.#cached)) this.#cached = this.#readStored() ?? this.#cached
    const cached = this.#cached
    if (forceRefresh || !cached) return ensureComplete(await this.#fetchAndCache())
    if (!isFresh(cached)) void this.#fetchAndCache()
    return ensureComplete(cached)
  }

  #fetchAndCache() {
    this.#fetching ??= this.#fetch()
      .then(dictionary => this.#store(dictionary))
      .catch(error => {
        log.warn('[IndustryDictionaryService] The dictionary could not be fetched, fallback applied:', error)
        return this.#cached ?? STATIC_FALLBACK_INDUSTRIES
      })
      .finally(() => {
        this.#fetching = undefined
      })
    return this.#fetching
  }

  async #fetch(): Promise<IndustryDictionary> {
    const reply = await authenticatedFetchJson(serviceAddress('/api/v1/media-delivery/industries'), {
      userDataPath: this.userDataDir,
    })
    if (hasFailureCode(reply)) throw new Error(`The service replied ${reply.code}: ${reply.message}`)
    const payload = reply.data && typeof reply.data === 'object' ? reply.data : reply
    const dictionary = {
      news_channel_types: listOf(payload.news_channel_types).filter(isText),
      wmedia_industries: listOf(payload.wmedia_industries).filter(isText),
      brand_industry_options: listOf(payload.brand_industry_options).filter(option => isText(option?.label)),
      cached_at: new Date().toISOString(),
    }
    if (!hasBothLists(dictionary)) throw new Error('Incomplete industry dictionary received from server')
    return ensureComplete(dictionary)
  }

  #store(dictionary: IndustryDictionary) {
    this.#cached = dictionary
    try {
      this.settings.set(CACHE_KEY, JSON.stringify(dictionary))
    } catch (error) {
      log.warn('[IndustryDictionaryService] The dictionary could not be stored:', error)
    }
    return dictionary
  }

  #readStored(): IndustryDictionary | undefined {
    try {
      const text = this.settings.get(CACHE_KEY)
      if (!text) return
      const stored = JSON.parse(text)
      if (hasBothLists(stored)) return stored
      log.warn('[IndustryDictionaryService] Invalid or corrupted dictionary in app_settings, ignoring')
    } catch (error) {
      log.warn('[IndustryDictionaryService] The stored dictionary could not be read:', error)
    }
  }
}

const listOf = (value: unknown) => (Array.isArray(value) ? value : [])
const isText = (value: unknown) => typeof value === 'string' && value.trim() !== ''

const hasBothLists = (dictionary: IndustryDictionary | null) =>
  listOf(dictionary?.news_channel_types).length > 0 && listOf(dictionary?.wmedia_industries).length > 0

/** A copy from the future was fetched while the clock was wrong. */
const isFresh = (dictionary?: IndustryDictionary) =>
  Math.abs(Date.now() - Date.parse(dictionary?.cached_at ?? '')) < TTL_MS

const ensureComplete = (dictionary: IndustryDictionary): IndustryDictionary =>
  listOf(dictionary.brand_industry_options).length
    ? dictionary
    : { ...dictionary, brand_industry_options: STATIC_FALLBACK_INDUSTRIES.brand_industry_options }
