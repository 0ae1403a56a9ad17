import { groupBy } from '../../../common/group-by'
import type { MatchingFeatures } from '../../../common/publish-records'
import { TitleNormalizer } from '../../../common/title-normalizer'
import { UrlCanonicalizer } from '../../../common/url-canonicalizer'
import type { MatchableReference } from '../../db/citation-repo'
import type { NewMatch } from '../../db/geo-article-publish-matches-repo'
import type { MatchableRecord } from '../../db/geo-article-publishes-repo'

interface PairMatch {
  isMatch: true
  matchType: NewMatch['match_type']
  confidence: number
}

export function matchingFeatures(url: string, title: string | null): MatchingFeatures {
  const { canonicalHash, contentId, rootDomain } = UrlCanonicalizer.canonicalize(url)
  return {
    canonical_url_hash: canonicalHash,
    content_id: contentId,
    normalized_title: title ? TitleNormalizer.cleanSegment(title) : null,
    root_domain: rootDomain,
  }
}

/** What a record and a reference are compared by. */
interface Page {
  domain: string
  hash: string | null
  contentId: string | null
  title: string
}

function pageOf(stored: MatchingFeatures, url: string | null, title: string | null): Page {
  const isComplete = stored.root_domain && stored.canonical_url_hash
  const features = isComplete || !url ? stored : matchingFeatures(url, null)
  return {
    domain: features.root_domain?.toLowerCase() ?? '',
    hash: features.canonical_url_hash,
    contentId: features.content_id,
    title: (title || stored.normalized_title || '').trim(),
  }
}

export const publishedPage = (record: MatchableRecord) => pageOf(record, record.publish_url, record.title)
const citedPage = (reference: MatchableReference) => pageOf(reference, reference.ref_url, reference.ref_title)

function matchPages(published: Page, cited: Page): PairMatch | null {
  if (!published.domain || published.domain !== cited.domain) return null
  if (published.hash && published.hash === cited.hash)
    return { isMatch: true, matchType: 'canonical_url', confidence: 1 }
  if (published.contentId && published.contentId === cited.contentId)
    return { isMatch: true, matchType: 'canonical_id', confidence: 1 }
  const match = TitleNormalizer.matchTitle(published.title, cited.title, published.domain)
  return match && { ...match, matchType: 'domain_title' }
}

/** Decides whether a reference cites a published article: by address, else by article id, else by title. */
export const matchSinglePair = (record: MatchableRecord, reference: MatchableReference) =>
  matchPages(publishedPage(record), citedPage(reference))

interface Entry {
  record: MatchableRecord
  page: Page
}

/**
 * Finds the records that references cite. Comparing two titles is slow, so a reference is compared only with the
 * records of its domain that share a key with it. Two pages that match always share one.
 */
export class RecordIndex {
  readonly #entriesByDomain: Map<string, Entry[]>
  readonly #keysByDomain = new Map<string, Map<string, { entry: Entry }[]>>()

  constructor(records: readonly MatchableRecord[]) {
    const entries = records.map(record => ({ record, page: publishedPage(record) }))
    this.#entriesByDomain = groupBy(entries, ({ page }) => page.domain)
  }

  /** Unless `ignoreTimeOrder` is set, a record never matches a reference that was stored before its publication. */
  findMatches(references: readonly MatchableReference[], { ignoreTimeOrder = false } = {}): NewMatch[] {
    const matches: NewMatch[] = []
    for (const reference of references) {
      const cited = citedPage(reference)
      for (const { record, page } of this.#candidates(cited)) {
        if (!ignoreTimeOrder && (record.publish_date ?? record.created_at) > reference.created_at) continue
        const match = matchPages(page, cited)
        if (match)
          matches.push({
            brand_id: record.brand_id,
            article_publish_id: record.id,
            search_result_ref_id: reference.id,
            match_type: match.matchType,
            confidence: match.confidence,
          })
      }
    }
    return matches
  }

  #candidates(cited: Page): Iterable<Entry> {
    const entries = this.#entriesByDomain.get(cited.domain)
    if (!entries) return []
    const byKey = this.#keysByDomain.get(cited.domain) ?? indexByKey(entries)
    this.#keysByDomain.set(cited.domain, byKey)
    const keys = [cited.hash, cited.contentId, ...TitleNormalizer.referenceKeys(cited.title)]
    return new Set(keys.flatMap(key => (key && byKey.get(key)) || []).map(({ entry }) => entry))
  }
}

function indexByKey(entries: Entry[]) {
  const keyed = entries.flatMap(entry => {
    const { hash, contentId, title, domain } = entry.page
    return [hash, contentId, TitleNormalizer.publishedKey(title, domain)].map(key => ({
      key: key ?? '',
      entry,
    }))
  })
  return groupBy(keyed, ({ key }) => key)
}
