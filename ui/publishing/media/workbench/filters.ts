import { type MediaKind, type MediaPlatformQuery, splitCodes } from '../../../../common/media-delivery'
import { platformIcons } from '../../../kit/platform-logos'

export const DEFAULT_PAGE_SIZE = 20

/** These codes are the delivery service's own and are unrelated to the application's platform codes. */
export const SUPPORTED_AI_PLATFORMS = [
  { code: 'a', name: 'DeepSeek', icon: platformIcons.deepseek },
  { code: 'b', name: '豆包', icon: platformIcons.doubao },
  { code: 'c', name: '通义千问', icon: platformIcons.qwen },
  { code: 'd', name: '腾讯元宝', icon: platformIcons.yuanbao },
  { code: 'f', name: 'Kimi', icon: platformIcons.kimi },
]
const AI_PLATFORM_MAP = new Map(SUPPORTED_AI_PLATFORMS.map(platform => [platform.code, platform]))

export const FANS_TIER_OPTIONS = ['1', '5', '10', '50', '100', '1000', '5000', '10000'] as const
export const PUBLISH_TIME_OPTIONS = [undefined, '1h', '3h', '24h', 'gt24h', 'actual'] as const

/** Returns each known platform of a comma-separated list once, in the order of the list. */
export const parseAiPlatforms = (codes?: string | null) =>
  [...new Set(splitCodes(codes?.toLowerCase()))].flatMap(code => AI_PLATFORM_MAP.get(code) ?? [])

/** The filters of one tab. Lists keep the order in which their values were chosen. */
export interface MediaFilters {
  selectedIndustries: string[]
  aiPlatforms: string[]
  fansNumCodes: string[]
  publishTimeTier: (typeof PUBLISH_TIME_OPTIONS)[number]
  keyword: string
}

export const NO_FILTERS: MediaFilters = {
  selectedIndustries: [],
  aiPlatforms: [],
  fansNumCodes: [],
  publishTimeTier: undefined,
  keyword: '',
}

export const hasActiveFilters = (filters: MediaFilters) =>
  [filters.selectedIndustries, filters.aiPlatforms, filters.fansNumCodes].some(list => list.length > 0) ||
  !!filters.publishTimeTier ||
  !!filters.keyword.trim()

export function toCatalogueQuery(
  tab: MediaKind,
  filters: MediaFilters & { pageNum: number },
  brand: { pinnedCodes: string[]; sourcePlatforms: string[] },
): MediaPlatformQuery {
  const joined = (values: string[]) => values.join(',') || undefined
  return {
    resource_kind: tab,
    keyword: filters.keyword.trim() || undefined,
    industry: joined(filters.selectedIndustries),
    ai_platforms: joined(filters.aiPlatforms),
    fans_num_codes: joined(filters.fansNumCodes),
    publish_time_tier: filters.publishTimeTier,
    pinned_ids: joined(brand.pinnedCodes),
    source_platforms: joined(brand.sourcePlatforms),
    page_num: filters.pageNum,
    page_size: DEFAULT_PAGE_SIZE,
  }
}
