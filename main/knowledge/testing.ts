import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { build } from 'vite'
import type { WindowEvents } from '../../common/ipc/events'
import { childPath, KNOWLEDGE_ROOT } from '../../common/knowledge-path'
import { nodeProcess } from '../../scripts/build.mjs'
import type { Broadcast } from '../base/window-events'
import { insertBrand, openTestDatabase } from '../db/testing'
import { registerKnowledgeRequests } from '../ipc/knowledge-requests'
import { createTestApplication } from '../ipc/testing'
import { createKnowledge } from './knowledge'

export const BRAND = '11111111-1111-4111-8111-111111111111'
export const OTHER_BRAND = '22222222-2222-4222-8222-222222222222'

/** Builds worker threads into a temporary folder and returns that folder. */
export async function buildThreads(...entries: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-threads-'))
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  symlinkSync(join(import.meta.dirname, '../../node_modules'), join(folder, 'node_modules'), 'junction')
  await Promise.all(entries.map(entry => build(nodeProcess(entry, folder, `${basename(entry, '.ts')}.js`))))
  return folder
}

export const inKnowledge = (path: string) => childPath(KNOWLEDGE_ROOT, path)

/** A knowledge base with two brands on a real database and folder. Paths are given without "knowledge/". */
export function openTestKnowledge({ programDir = '', db = openTestDatabase() as Database } = {}) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'velmora-knowledge-'))
  for (const brandId of [BRAND, OTHER_BRAND]) insertBrand(db, brandId)
  const events: WindowEvents['brand-files:changed'][] = []
  const moves: WindowEvents['knowledge:moved']['moves'] = []
  const knowledge = createKnowledge({
    db,
    userDataDir,
    programDir,
    broadcast: ((_, value: any) => void events.push(value)) as Broadcast,
    onMoved: change => void moves.push(...change.moves),
    trackSslAnomaly() {},
  })
  const { application, ask } = createTestApplication()
  registerKnowledgeRequests(application.ipc, knowledge)
  const pathOf = (path: string, brandId = BRAND) => knowledge.folderOf(brandId).absolute(inKnowledge(path))

  return {
    db,
    userDataDir,
    knowledge,
    events,
    moves,
    application,
    pathOf,
    request: ask,
    /** Sends a "knowledge:" request, for the first brand unless another is given. */
    ask: (action: string, input: object = {}) => ask(`knowledge:${action}`, { brandId: BRAND, ...input }),
    create: (file_path: string, content: string, brand_id = BRAND) =>
      ask('knowledge:create', { brand_id, item_type: 'text', title: '标题', file_path, content }),
    /** Writes on disk only, as another program would. */
    write(path: string, content: string | Uint8Array, brandId = BRAND) {
      mkdirSync(dirname(pathOf(path, brandId)), { recursive: true })
      writeFileSync(pathOf(path, brandId), content)
    },
    read: (path: string, brandId = BRAND) => readFileSync(pathOf(path, brandId), 'utf8'),
    /** Returns the documents that the index holds for a text right now, without checking the folder first. */
    indexed: (text: string, brandId = BRAND) =>
      db
        .prepare(
          `SELECT DISTINCT substr(file_path, 11) FROM knowledge_chunks_fts
          JOIN knowledge_items ON id = knowledge_item_id
          WHERE knowledge_chunks_fts MATCH ? AND brand_id = ? ORDER BY 1`,
        )
        .pluck()
        .all(`"${text}"`, brandId),
    /** Throws when the full-text entries no longer agree with the chunks. */
    async close() {
      await knowledge.close()
      rmSync(userDataDir, { recursive: true, force: true })
      db.exec("INSERT INTO knowledge_chunks_fts (knowledge_chunks_fts, rank) VALUES ('integrity-check', 1)")
      db.close()
    },
  }
}

export type TestKnowledge = ReturnType<typeof openTestKnowledge>
