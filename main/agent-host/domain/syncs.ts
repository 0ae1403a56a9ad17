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

/** The type of the questions that ask for a recommendation. */
const RECOMMENDATION = 0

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
      const hint = dependencies.db.transaction(writers[domain])(brandId, data)
      return { data: hint, syncDomains: [ANNOUNCED_AS[domain]] }
    },
  } satisfies DomainHandlers
}

/** Returns a hint for the agent if what it wrote is valid but probably a mistake. */
type Writer = (brand_id: string, data: unknown) => string | undefined | void

function createWriters({ db, track }: SyncDependencies): Record<WriteDomain, Writer> {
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
      const shared = identity.aliases.filter(alias => identity.keywords.includes(alias))
      if (shared.length)
        return `“${shared.join('”“')}”既是别名又是关键词。品类词做别名，每条谈到这个品类的回答都会算成提到品牌：请从别名中去掉`
    },

    brand_analysis_status(brand_id, data) {
      brands.update(brand_id, recordDomains.brand_analysis_status.parse(data))
    },

    opportunities(brand_id, data) {
      const earlier = opportunities.listByBrandId(brand_id)
      const stored = [...earlier]
      const items = readList(listDomains.opportunities, data)
      for (const item of items) {
        const match = stored.find(({ type, title }) => type === item.type && title === item.title)
        if (!match) stored.push(opportunities.create({ ...item, brand_id }))
        // "new" is the default, and a repeated diagnosis must not revive what the user has dealt with.
        else opportunities.update(match.id, item.status === 'new' ? { ...item, status: match.status } : item)
      }
      const others = earlier.filter(({ title }) => !items.some(item => item.title === title))
      if (stored.length > earlier.length && others.length)
        return `以前记录的还有：${others.map(({ title }) => `“${title}”`).join('')}。新增的如果说的是同一件事，请再同步一次新增的那条，status 设为 dismissed`
    },

    scenario_questions(brand_id, data) {
      const questions = readList(listDomains.scenario_questions, data)
      new GeoQuestionsRepo(db).syncQuestions(brand_id, questions)
      const names = [brands.get(brand_id), ...products.listByBrandId(brand_id)].map(({ name }) => name)
      const naming = questions.filter(
        ({ question_type, question_content }) =>
          question_type === RECOMMENDATION && names.some(name => question_content.includes(name)),
      )
      if (naming.length)
        return `这些推荐类问题里有本品牌或其产品的名称。名称在问题里只是品类的通称时，不用改；否则回答必然提到本品牌，提及率就失真了，请查询 id，把 question_type 改为 1 或 2：${naming.map(({ question_content }) => `“${question_content}”`).join('')}`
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
