import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { z } from 'zod'
import { listDomains, recordDomains } from '../../common/agent/sync-data'
import * as answers from '../../common/schemas/answers'
import { brandCreateSchema } from '../../common/schemas/brands'
import { competitorCreateSchema } from '../../common/schemas/competitors'
import { contentChannelCreateSchema } from '../../common/schemas/content-channels'
import { cronTaskCreateSchema } from '../../common/schemas/cron-tasks'
import * as indices from '../../common/schemas/indices'
import { knowledgeItemCreateSchema } from '../../common/schemas/knowledge-items'
import { opportunityCreateSchema } from '../../common/schemas/opportunities'
import { productCreateSchema } from '../../common/schemas/products'
import { questionSyncItemSchema } from '../../common/schemas/questions'
import { BrandRepo } from './brand-repo'
import { CompetitorRepo } from './competitor-repo'
import { CronTaskRepo } from './cron-task-repo'
import { GeoBrandIndicesRepo } from './geo-brand-indices-repo'
import { GeoContentChannelsRepo } from './geo-content-channels-repo'
import { GeoEmotionIndicesRepo } from './geo-emotion-indices-repo'
import { GeoOpportunitiesRepo } from './geo-opportunities-repo'
import { GeoPreferenceIndicesRepo } from './geo-preference-indices-repo'
import { GeoQuestionsRepo } from './geo-questions-repo'
import { KnowledgeRepo } from './knowledge-repo'
import { ProductRepo } from './product-repo'
import { SearchResultKeywordRepo } from './search-result-keyword-repo'
import { SearchResultProdRepo } from './search-result-prod-repo'
import { SearchResultRefRepo } from './search-result-ref-repo'
import { SearchResultRepo } from './search-result-repo'
import { openTestDatabase } from './testing'

let db: Database
beforeEach(() => {
  db = openTestDatabase()
  db.pragma('foreign_keys = OFF')
  return () => db.close()
})

/** Returns a value that the field accepts and that is not its default. */
function sampleOf(field: z.core.JSONSchema._JSONSchema): unknown {
  const { anyOf, enum: options, const: constant, items, properties, maximum = 7, ...rest } = Object(field)
  if (anyOf) return sampleOf(anyOf[0])
  if (options) return options.at(-1)
  const type: string = [rest.type].flat()[0] // a nullable field has two
  if (type === 'array') return [sampleOf(items)]
  if (type === 'object') return samplesOf(properties)
  if (type === 'boolean') return true
  return constant ?? (type === 'string' ? 'text' : Math.min(maximum, 7))
}
const samplesOf = (fields: object) =>
  Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, sampleOf(field)]))

// biome-ignore format: one schema a line
const tables: [string, z.ZodType, store: (fields: any) => object | undefined][] = [
  ['brand', brandCreateSchema, fields => new BrandRepo(db).create(fields)],
  ['brand, as the agent writes it', recordDomains.brand_identity, fields => new BrandRepo(db).create({ ...fields, name: 'n' })],
  ['product', productCreateSchema, fields => new ProductRepo(db).create({ ...fields, brand_id: 'b' })],
  ['product, as the agent writes it', listDomains.brand_products.item, fields => new ProductRepo(db).create({ ...fields, brand_id: 'b' })],
  ['competitor', competitorCreateSchema, fields => new CompetitorRepo(db).create(fields)],
  ['competitor, as the agent writes it', listDomains.brand_competitors.item, fields => {
    const competitors = new CompetitorRepo(db)
    return competitors.update(competitors.create({ ...fields, brand_id: 'b' }).id, fields)
  }],
  ['question', questionSyncItemSchema.omit({ id: true }), fields => {
    const questions = new GeoQuestionsRepo(db)
    questions.syncQuestions('b', [fields])
    return questions.list()[0]
  }],
  ['scheduled task', cronTaskCreateSchema, fields => ({ ...new CronTaskRepo(db).create(fields), brandId: 'text' })],
  ['opportunity', opportunityCreateSchema, fields => new GeoOpportunitiesRepo(db).create(fields)],
  ['opportunity, as the agent writes it', listDomains.opportunities.item, fields => new GeoOpportunitiesRepo(db).create({ ...fields, brand_id: 'b' })],
  ['document', knowledgeItemCreateSchema, fields => {
    const documents = new KnowledgeRepo(db)
    const others = { last_verified_at: null, created_at: '', updated_at: '', deleted_at: null }
    return documents.findByKey(documents.save({ ...fields, ...others }).id)
  }],
  ['answer', answers.searchResultCreateSchema, fields => new SearchResultRepo(db).create(fields)],
  ['ranking', answers.searchResultProdCreateSchema, fields => new SearchResultProdRepo(db).create(fields)],
  ['reference', answers.searchResultRefCreateSchema, fields => new SearchResultRefRepo(db).create(fields)],
  ['keyword', answers.searchResultKeywordCreateSchema, fields => new SearchResultKeywordRepo(db).create(fields)],
  ['content channel', contentChannelCreateSchema, fields => new GeoContentChannelsRepo(db).create(fields)],
  ['brand index', indices.geoBrandIndicesUpsertSchema, fields => new GeoBrandIndicesRepo(db).create(fields)],
  ['emotion index', indices.geoEmotionIndicesUpsertSchema, fields => new GeoEmotionIndicesRepo(db).create(fields)],
  ['preference index', indices.geoPreferenceIndicesUpsertSchema, fields => new GeoPreferenceIndicesRepo(db).create(fields)],
]

test.each(tables)('every field of a new %s is stored', (_, schema, store) => {
  const fields = samplesOf(z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }).properties!)
  expect(
    store(fields),
    'A field needs a column (see main/db/migrations) and must pass through its repository',
  ).toMatchObject(fields)
})
