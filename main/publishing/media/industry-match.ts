import type { BrandIndustryOption } from '../../../common/industries'
import type {
  IndustryDictionary,
  IndustryMatch,
  IndustryRecommendation,
  MediaKind,
} from '../../../common/media-delivery'

const COMMON_INDUSTRY_SUFFIXES = ['垂直行业', '垂直领域', '行业', '领域', '频道', '大类', '品类', '界']

type Industry = string | null | undefined

/** The industries that the user entered for a brand and for each of its products. */
export interface BrandIndustries {
  brand?: Industry
  products: Industry[]
}

/** Returns, for each catalogue tab, the industries that fit the brand. */
export function recommendIndustries(
  dictionary: IndustryDictionary,
  own: BrandIndustries,
): IndustryRecommendation {
  const recommend = (tab: MediaKind, names: string[]) => {
    const match = matchTabIndustries(own, tab, names, dictionary.brand_industry_options)
    return { ...match, allIndustries: [...new Set([...match.candidateIndustries, ...names])] }
  }
  return {
    news: recommend('news', dictionary.news_channel_types),
    self_media: recommend('self_media', dictionary.wmedia_industries),
  }
}

/** Matches exactly through the dictionary's options, and by similar names when no option applies. */
function matchTabIndustries(
  own: BrandIndustries,
  tab: MediaKind,
  names: string[],
  options: Partial<BrandIndustryOption>[],
): IndustryMatch {
  const scores = new Map<Partial<BrandIndustryOption>, number>()
  const score = (industry: string, points: number) => {
    const option =
      options.find(({ label }) => label === industry) ??
      options.find(
        option => option.news_targets?.includes(industry) || option.wmedia_targets?.includes(industry),
      )
    if (option) scores.set(option, (scores.get(option) ?? 0) + points)
  }
  score(normalize(own.brand), 100)
  for (const [industry, count] of tally(own.products.map(normalize)))
    score(industry, 40 + productBonus(count))

  const targets = bestFirst(scores)
    .flatMap(option => (tab === 'news' ? option.news_targets : option.wmedia_targets) ?? [])
    .filter(target => names.includes(target))
  return targets.length ? toMatch([...new Set(targets)]) : matchIndustries(own, names)
}

function matchIndustries(own: BrandIndustries, names: string[]): IndustryMatch {
  const keyOf = (industry: Industry) => sanitizeIndustryName(normalize(industry)).toLowerCase()
  const brandKey = keyOf(own.brand)
  const productKeys = tally(own.products.map(keyOf))
  const totals = new Map<string, number>()
  for (const name of names) {
    const key = keyOf(name)
    let total = calculateFuzzyMatchScore(brandKey, key)
    for (const [productKey, count] of productKeys) {
      const score = calculateFuzzyMatchScore(productKey, key)
      if (score) total += Math.round(0.4 * score) + productBonus(count)
    }
    if (total) totals.set(name, total)
  }
  return toMatch(bestFirst(totals))
}

/** Returns 100 for equal names, at least 60 for similar ones and 0 for all others. */
export function calculateFuzzyMatchScore(query: string, candidate: string): number {
  if (!query || !candidate) return 0
  if (query === candidate) return 100
  const [longer, shorter] = query.length >= candidate.length ? [query, candidate] : [candidate, query]
  if (shorter.length < 2) return 0
  const bonus = (length: number) => Math.round((15 * length) / longer.length)
  if (longer.startsWith(shorter) || longer.endsWith(shorter)) return 80 + bonus(shorter.length)
  if (longer.includes(shorter)) return 60 + bonus(shorter.length)
  const commonPrefix = shorter.split('').findIndex((character, i) => character !== longer[i])
  return commonPrefix >= 2 ? 60 + bonus(commonPrefix) : 0
}

/** Removes suffixes such as "行业", as long as two characters remain. */
const sanitizeIndustryName = (name: string) =>
  COMMON_INDUSTRY_SUFFIXES.reduce((text, suffix) => {
    const rest = text.slice(0, -suffix.length).trim()
    return text.endsWith(suffix) && rest.length >= 2 ? rest : text
  }, name)

/** The brand configuration stores "--" for "no industry". */
const normalize = (industry: Industry) =>
  !industry || industry === '--' ? '' : industry.trim().normalize('NFKC')

const productBonus = (count: number) => Math.min(5 * count, 20)

function tally(texts: string[]) {
  const counts = new Map<string, number>()
  for (const text of texts) if (text) counts.set(text, (counts.get(text) ?? 0) + 1)
  return counts
}

const bestFirst = <T>(scores: Map<T, number>) => [...scores].sort(([, a], [, b]) => b - a).map(([key]) => key)

const toMatch = (candidates: string[]): IndustryMatch => ({
  primaryIndustry: candidates[0] ?? null,
  candidateIndustries: candidates,
})
