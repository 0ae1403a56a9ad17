import type { z } from 'zod'
import { STATIC_FALLBACK_INDUSTRIES } from '../../common/industries'
import { detailOf, industryOf, type MediaPlatformPage, splitCodes } from '../../common/media-delivery'
import { queryMediaPlatformsSchema } from '../../common/schemas/media-delivery'
import type { Authenticate } from '../accounts/api'
import { ok, type Routes, ServiceError, validate } from '../http/call'
import type { PracticeMedium } from './practice-media'

type Query = z.output<typeof queryMediaPlatformsSchema>

const TIME_TIERS = new Map<string, (hours: number) => boolean>([
  ['1h', hours => hours > 0 && hours <= 1],
  ['3h', hours => hours > 0 && hours <= 3],
  ['24h', hours => hours > 0 && hours <= 24],
  ['gt24h', hours => hours > 24],
  ['actual', hours => hours === 0],
])

/** The media that can be bought. */
export class Catalogue {
  #media?: PracticeMedium[]

  /** The media are loaded on first use, because their links need the port that the service listens on. */
  constructor(private readonly load: () => PracticeMedium[]) {}

  get(code: string): PracticeMedium {
    const medium = this.#all().find(({ item }) => item.code === code)
    if (!medium) throw new ServiceError(404, 'not_found', '所选媒体已下架，请重新选择')
    return medium
  }

  /** Returns a page of matches: pinned media first, then those that AI answers cite. */
  search(query: Query): MediaPlatformPage {
    const { page_num, page_size } = query
    const pinned = splitCodes(query.pinned_ids)
    const sources = splitCodes(query.source_platforms)
    const matches = this.#all()
      .filter(matcher(query))
      .map(({ item, sourceName = '' }) => {
        const isCited = sources.includes(sourceName)
        const pin = pinned.indexOf(item.code)
        return { item, isCited, rank: pin >= 0 ? pin : pinned.length + (isCited ? 0 : 1) }
      })
      .sort((a, b) => a.rank - b.rank)
    const items = matches
      .slice((page_num - 1) * page_size, page_num * page_size)
      .map(({ item, isCited }) => ({ ...item, is_source_recommended: isCited }))
    return { items, total: matches.length, page_num, page_size }
  }

  #all() {
    this.#media ??= this.load()
    return this.#media
  }
}

/** A medium must pass every filter that is set. Within one filter, any of the chosen values is enough. */
function matcher(query: Query) {
  const keyword = query.keyword?.trim().toLowerCase() ?? ''
  const isInTier = TIME_TIERS.get(query.publish_time_tier ?? '') ?? (() => true)
  const anyOf = (joined?: string) => {
    const chosen = splitCodes(joined)
    return (...values: string[]) => !chosen.length || values.some(value => chosen.includes(value))
  }
  const [hasIndustry, hasAiPlatform, hasFans] = [
    query.industry,
    query.ai_platforms,
    query.fans_num_codes,
  ].map(anyOf)
  return ({ item, fansCode = '' }: PracticeMedium) =>
    item.resource_kind === query.resource_kind &&
    `${item.name} ${item.self_media_detail?.platform ?? ''}`.toLowerCase().includes(keyword) &&
    hasIndustry(industryOf(item)) &&
    hasAiPlatform(...splitCodes(detailOf(item)?.geo_rank_platform)) &&
    hasFans(fansCode) &&
    isInTier((detailOf(item)?.avg_publish_time_seconds ?? 0) / 3600)
}

export const catalogueRoutes = (authenticate: Authenticate, catalogue: Catalogue): Routes => ({
  'GET /api/v1/media-delivery/industries': authenticate(() => ok(STATIC_FALLBACK_INDUSTRIES)),
  'GET /api/v1/media-delivery/platforms': authenticate(({ url }) => {
    const { page_num = 1, page_size = 20, ...filters } = Object.fromEntries(url.searchParams)
    const query = { ...filters, page_num: Number(page_num), page_size: Number(page_size) }
    return ok(catalogue.search(validate(query, queryMediaPlatformsSchema)))
  }),
})
