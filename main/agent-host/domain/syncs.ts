import type { Database } from 'better-sqlite3'
import type { z } from 'zod'
import type { WriteDomain } from '../../../common/agent/domain-methods'
import type { DataDomain } from '../../../common/agent/messages'
import { listDomains, recordDomains, UNKNOWN_INDUSTRY } from '../../../common/agent/sync-data'
import type { Track } from '../../../common/usage-events'
import { BrandRepo } from '../../db/brand-repo'
import { CompetitorRepo } from '../../db/competitor-repo'
import { GeoOpportunitiesRepo } from '../../db/geo-opportunities-repo'
import { GeoQuestionsRepo } from '../../db/geo-questions-repo'
import { ProductRepo } from '../../db/product-repo'
import type { DomainHandlers } from './handlers'

export interface SyncDependencies {
  db: Database
  track: Track
}

/** The domain names that change events carry to the window. */
const ANNOUNCED_AS: Record<WriteDomain, DataDomain> = {
  brand_identity: 'brand_identity',
  brand_analysis_status: 'brand_analysis_status',
  opportunities: 'opportunities',
  scenario_questions: 'questions',
  brand_products: 'products',
  brand_competitors: 'competitors',
}

/**
 * Creates the method that writes one domain of a brand's data, completely or not at all. An entry is matched with the
 * stored ones and with those before it, because a model may list one twice.
 */
export function createSyncHandlers(dependencies: SyncDependencies) {
  const writers = createWriters(dependencies)
  return {
    syncDomainData({ domain, data }, { brandId }) {
      dependencies.db.transaction(writers[domain])(brandId, data)
      return { syncDomains: [ANNOUNCED_AS[domain]] }
    },
  } satisfies DomainHandlers
}

function createWriters({
  db,
  track,
}: SyncDependencies): Record<WriteDomain, (brand_id: string, data: unknown) => void> {
  const brands = new BrandRepo(db)
  const opportunities = new GeoOpportunitiesRepo(db)
  const products = new ProductRepo(db)
  const competitors = new CompetitorRepo(db)

  function trackIndustry(domain: 'brand' | 'product', brand_id: string, industry = '') {
    const industry_value = industry.trim()
    if (!industry_value) return
    track('agent_industry_inferred', { domain, industry_value, is_fallback: isUnknown(industry), brand_id })
  }

  return {
    brand_identity(brand_id, data) {
      const identity = recordDomains.brand_identity.parse(data)
      const industry = keepKnownIndustry(identity.industry, brands.get(brand_id))
      brands.update(brand_id, { ...identity, industry })
      trackIndustry('brand', brand_id, identity.industry)
    },

    brand_analysis_status(brand_id, data) {
      brands.update(brand_id, recordDomains.brand_analysis_status.parse(data))
    },

    opportunities(brand_id, data) {
      const stored = opportunities.listByBrandId(brand_id)
      for (const item of readList(listDomains.opportunities, data)) {
        const match = stored.find(({ type, title }) => type === item.type && title === item.title)
        if (!match) stored.push(opportunities.create({ ...item, brand_id }))
        // "new" is the default, and a repeated diagnosis must not revive what the user has dealt with.
        else opportunities.update(match.id, item.status === 'new' ? { ...item, status: match.status } : item)
      }
    },

    scenario_questions(brand_id, data) {
      new GeoQuestionsRepo(db).syncQuestions(brand_id, readList(listDomains.scenario_questions, data))
    },

    brand_products(brand_id, data) {
      const stored = products.listByBrandId(brand_id)
      const items = readList(listDomains.brand_products, data)
      for (const item of items) {
        const match = stored.find(hasNameOf(item))
        const industry = keepKnownIndustry(item.industry, match)
        if (match) products.update(match.id, { ...item, industry })
        else stored.push(products.create({ ...item, brand_id }))
      }
      for (const { industry } of items) trackIndustry('product', brand_id, industry)
    },

    brand_competitors(brand_id, data) {
      const stored = competitors.listByBrandId(brand_id)
      for (const item of readList(listDomains.brand_competitors, data)) {
        const match = stored.find(hasNameOf(item))
        if (match) competitors.update(match.id, item)
        else stored.push(competitors.create({ ...item, brand_id }))
      }
    },
  }
}

const readList = <Item>({ member, item }: { member: string; item: z.ZodType<Item> }, data: unknown) =>
  item.array().parse(Object(data)[member])

const nameKey = (name: string) => name.toLowerCase().trim()
const hasNameOf = (item: { name: string }) => (row: { name: string }) =>
  nameKey(row.name) === nameKey(item.name)

const isUnknown = (industry = '') => [UNKNOWN_INDUSTRY, '-'].includes(industry.trim())

const keepKnownIndustry = (given?: string, stored?: { industry: string | null }) =>
  (isUnknown(given) && stored?.industry) || given
