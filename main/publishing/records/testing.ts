import type { RequestListener } from 'node:http'
import type { Database } from 'better-sqlite3'
import type { PublishStatusChange, StoredPublishRecord } from '../../../common/publish-records'
import type { SearchResult } from '../../../common/schemas/answers'
import { startPlatform, temporaryFolder } from '../../../service/testing'
import { GeoArticlePublishesRepo } from '../../db/geo-article-publishes-repo'
import { SearchResultRefRepo } from '../../db/search-result-ref-repo'
import { SearchResultRepo } from '../../db/search-result-repo'
import { insertBrand, openTestDatabase } from '../../db/testing'
import type { PaidOrder } from './article-publish-service'
import { createPublishRecords } from './publish-records'

export const brandId = '2c963f66-58cc-4372-a567-0e02b2c3d479'
export const TITLE = '给孩子挑护眼台灯的五个细节'

export const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString()

export function openTestRecords() {
  const db = openTestDatabase()
  insertBrand(db, brandId)
  const userDataDir = temporaryFolder()
  const announced: PublishStatusChange[][] = []
  const repo = new GeoArticlePublishesRepo(db)
  const changed: unknown[] = []
  const records = createPublishRecords({
    db,
    userDataDir,
    broadcast(event, value) {
      if (event === 'media-delivery:status-changed') announced.push(value as PublishStatusChange[])
      else changed.push(value)
    },
    async settlePayments() {},
  })
  return {
    ...records,
    db,
    repo,
    userDataDir,
    announced,
    changed,
    addRecord: (fields: Partial<StoredPublishRecord>) => repo.create({ brand_id: brandId, ...fields }),
  }
}

/** Stores an answer that cites the pages, and returns its id. */
export function storeAnswer(
  db: Database,
  pages: [url: string, title?: string][],
  fields: Partial<SearchResult> = {},
) {
  const { id } = new SearchResultRepo(db).create({ brand_id: brandId, platform_code: 'qwen', ...fields })
  for (const [ref_url, ref_title] of pages)
    new SearchResultRefRepo(db).create({
      search_result_id: id,
      ref_url,
      ref_title,
      created_at: fields.created_at,
    })
  return id
}

/** Returns each match as "record's address ← reference's address", sorted. */
export const storedMatches = (db: Database) =>
  db
    .prepare<[], string>(`
      SELECT publish_url || ' ← ' || ref_url FROM geo_article_publish_matches
      JOIN geo_article_publishes AS record ON record.id = article_publish_id
      JOIN search_result_refs AS ref ON ref.id = search_result_ref_id ORDER BY 1
    `)
    .pluck()
    .all()

export const paidOrder = (orderId: string, ...codes: string[]): PaidOrder => ({
  order_id: orderId,
  order_no: 'N-1',
  article: { brand_id: brandId, app_article_id: 'doc', title: TITLE },
  platforms: codes.map(code => ({ code, name: `媒体${code}`, resource_kind: 'news' })),
})

/** Starts a web site for one test and returns its origin. */
export const startSite = async (serve: RequestListener) => new URL(await startPlatform(serve)).origin

/** Serves a page whose title is its path. */
export const titleFromPath: RequestListener = ({ url = '' }, response) =>
  void response.end(`<title>${decodeURIComponent(url.slice(1))}</title>`)
