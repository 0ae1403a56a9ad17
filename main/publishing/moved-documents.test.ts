import { mkdirSync, readdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { computeDocId, PUBLISH_IMAGES_CACHE_DIR } from '../../common/doc-id'
import { readKnowledgePath } from '../../common/knowledge-path'
import { temporaryFolder } from '../../service/testing'
import { GeoArticlePublishesRepo } from '../db/geo-article-publishes-repo'
import { insertBrand, openTestDatabase } from '../db/testing'
import { followMovedDocuments } from './moved-documents'

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, renameSync: vi.fn(fs.renameSync) }
})

test('covers that a virus scanner reads for a moment follow their document', () => {
  const db = openTestDatabase()
  const brandId = insertBrand(db, 'brand')
  const root = temporaryFolder()
  const [from, to] = ['a.md', 'b.md'].map(readKnowledgePath)
  const covers = join(root, PUBLISH_IMAGES_CACHE_DIR)
  mkdirSync(join(covers, computeDocId(from)), { recursive: true })
  const { id } = new GeoArticlePublishesRepo(db).create({ brand_id: brandId, doc_id: computeDocId(from) })
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('busy'), { code: 'EBUSY' })
  })

  followMovedDocuments(db, root, { brandId, moves: [{ from, to }] })
  expect(readdirSync(covers)).toEqual([computeDocId(to)])
  expect(new GeoArticlePublishesRepo(db).get(id).doc_id).toBe(computeDocId(to))
})
