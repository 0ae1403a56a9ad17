import type { Database } from 'better-sqlite3'
import type { KnowledgePath } from '../../common/knowledge-path'
import type { KnowledgeItem } from '../../common/schemas/knowledge-items'
import { prepared } from './prepared'

/** A row as it is stored. Its `id` is the table's key, which callers outside the index never see. */
export type KnowledgeRow = Omit<KnowledgeItem, 'id'> & { id: string }

export interface PassageRow {
  filePath: KnowledgePath
  title: string
  sourceUrl: string | null
  chunkIndex: number
  content: string
}

/** A document's chunk, by its row number, and how well it answers a query. */
export interface RankedChunk {
  number: number
  document: number
  /** When the document was last changed, in milliseconds. */
  modifiedAt: number | null
  score: number
}

export interface WordCount extends Omit<RankedChunk, 'score'> {
  bytes: number
  word: string
  count: number
  countInName: number
}

const COLUMNS = [
  ...['id', 'brand_id', 'item_type', 'title', 'file_path', 'content_hash', 'index_version', 'file_mtime'],
  ...['file_size', 'source_url', 'canonical_url', 'original_file_name', 'original_file_path', 'file_mime'],
  ...['status', 'parse_status', 'index_status', 'confidence', 'expire_at', 'last_verified_at'],
  ...['created_at', 'updated_at', 'deleted_at'],
]
const assignments = COLUMNS.slice(1).map(column => `${column} = @${column}`)
const SAVE = `
  INSERT INTO knowledge_items (${COLUMNS}) VALUES (${COLUMNS.map(column => `@${column}`)})
  ON CONFLICT (id) DO UPDATE SET ${assignments}`

/** The key contains the brand because every brand has documents at the same paths. */
export const storedKey = (brandId: string, filePath: string) => `brands/${brandId}/${filePath}`

/** The documents of the knowledge index, their chunks, and the full-text entries of those chunks. */
export class KnowledgeRepo {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  transaction<T>(work: () => T): T {
    return this.#db.transaction(work)()
  }

  /** Returns the row at a path, whatever its status. */
  find(brandId: string, filePath: string): KnowledgeRow | undefined {
    return this.findByKey(storedKey(brandId, filePath)) ?? this.#withOldKeys(brandId, filePath)[0]
  }

  findByKey(key: string) {
    return this.#rows('WHERE id = ?', key).at(0)
  }

  findLastWritten(filePath: string) {
    return this.#rows('WHERE file_path = ? ORDER BY updated_at DESC, rowid DESC LIMIT 1', filePath).at(0)
  }

  findLive(brandId: string, column: 'content_hash' | 'canonical_url', value: string) {
    return this.#rows(`WHERE brand_id = ? AND ${column} = ? AND status != 'deleted'`, brandId, value).at(0)
  }

  /** Returns the rows, added since then, of files that have the text and the time of the given row's. */
  listRenamed({ brand_id, content_hash, file_mtime, file_size }: KnowledgeRow, since: Date) {
    const where = `WHERE brand_id = ? AND status = 'active' AND created_at >= ?
      AND content_hash = ? AND file_mtime = ? AND file_size = ?`
    return this.#rows(where, brand_id, since.toISOString(), content_hash, file_mtime, file_size)
  }

  list(brandId: string) {
    return this.#rows('WHERE brand_id = ?', brandId)
  }

  listPending(brandId: string) {
    return this.#rows("WHERE brand_id = ? AND index_status = 'pending'", brandId)
  }

  /** Returns the rows below a folder that are not deleted. */
  listBelow(brandId: string, folder: string) {
    const where = "WHERE brand_id = ? AND instr(file_path, ?) = 1 AND status != 'deleted'"
    return this.#rows(where, brandId, `${folder}/`)
  }

  countByIndexStatus(brandId: string) {
    return prepared<[string], { status: KnowledgeRow['index_status']; count: number }>(
      this.#db,
      'SELECT index_status AS status, count(*) AS count FROM knowledge_items WHERE brand_id = ? GROUP BY 1',
    ).all(brandId)
  }

  /** Writes the row under its path's key and returns it. Rows of that path with an old key are removed. */
  save(fields: Omit<KnowledgeRow, 'id'>): KnowledgeRow {
    const row = { ...fields, id: storedKey(fields.brand_id, fields.file_path) }
    for (const { id } of this.#withOldKeys(row.brand_id, row.file_path)) this.remove(id)
    prepared(this.#db, SAVE).run(row)
    return row
  }

  /** Changes some columns. The key and the chunks stay. */
  update(row: KnowledgeRow, changes: Partial<KnowledgeRow>) {
    prepared(this.#db, SAVE).run({ ...row, ...changes })
  }

  remove(key: string) {
    this.removeChunks(key)
    prepared(this.#db, 'DELETE FROM knowledge_items WHERE id = ?').run(key)
  }

  addChunks(key: string, firstIndex: number, chunks: string[]) {
    const insertChunk = prepared(
      this.#db,
      'INSERT INTO knowledge_chunks (knowledge_item_id, chunk_index, chunk_content) VALUES (?, ?, ?)',
    )
    const insertEntry = prepared(
      this.#db,
      'INSERT INTO knowledge_chunks_fts (rowid, knowledge_item_id, chunk_index, chunk_content) VALUES (?, ?, ?, ?)',
    )
    for (const [offset, chunk] of chunks.entries()) {
      const { lastInsertRowid } = insertChunk.run(key, firstIndex + offset, chunk)
      insertEntry.run(lastInsertRowid, key, firstIndex + offset, chunk)
    }
  }

  /** Removes at most `limit` chunks, by default all, and returns how many it removed. */
  removeChunks(key: string, limit = -1): number {
    const rowids = prepared(
      this.#db,
      'SELECT rowid FROM knowledge_chunks WHERE knowledge_item_id = ? LIMIT ?',
    )
      .pluck()
      .all(key, limit)
    for (const rowid of rowids) {
      // The full-text table reads the chunk's text to find the terms to remove, so it goes first.
      prepared(this.#db, 'DELETE FROM knowledge_chunks_fts WHERE rowid = ?').run(rowid)
      prepared(this.#db, 'DELETE FROM knowledge_chunks WHERE rowid = ?').run(rowid)
    }
    return rowids.length
  }

  /** The full-text entries need no change: they refer to chunks by row number. */
  transferChunks(fromKey: string, toKey: string) {
    const sql = 'UPDATE knowledge_chunks SET knowledge_item_id = ? WHERE knowledge_item_id = ?'
    prepared(this.#db, sql).run(toKey, fromKey)
  }

  /** Returns the best chunk of each document whose chunk contains every word, by the trigram index. */
  matchWords(brandId: string, words: string[]) {
    const expression = words.map(word => `"${word.replaceAll('"', '""')}"`).join(' ')
    return prepared<[string, string], RankedChunk>(
      this.#db,
      `SELECT chunk.rowid AS number, item.rowid AS document, item.file_mtime AS modifiedAt, -min(rank) AS score
      FROM knowledge_chunks_fts
      CROSS JOIN knowledge_chunks AS chunk ON chunk.rowid = knowledge_chunks_fts.rowid
      CROSS JOIN knowledge_items AS item ON item.id = chunk.knowledge_item_id
      WHERE knowledge_chunks_fts MATCH ? AND item.brand_id = ? AND item.status = 'active'
      GROUP BY item.id`,
    ).all(expression, brandId)
  }

  /**
   * Returns the first chunk of each document that the query names. A name that is the whole query has the highest
   * score, one that contains every word comes next, and one that is only one of the words has the score 0.
   */
  matchNames(brandId: string, words: string[]) {
    return prepared<[object], RankedChunk>(
      this.#db,
      `SELECT
        (SELECT rowid FROM knowledge_chunks WHERE knowledge_item_id = item.id AND chunk_index = 0) AS number,
        item.rowid AS document, item.file_mtime AS modifiedAt,
        min(instr(lower(title), lower(word.value)) > 0) * (1 + max(lower(title) = lower(word.value))) * 1e9 AS score
      FROM knowledge_items AS item
      CROSS JOIN json_each(@words) AS word
      WHERE item.brand_id = @brandId AND item.status = 'active'
      GROUP BY item.rowid
      HAVING (score > 0 OR max(lower(title) = lower(word.value))) AND number`,
    ).all({ brandId, words: JSON.stringify(words) })
  }

  /**
   * Counts the words in the chunks of a range of row numbers, by reading their text. A document's name counts as part
   * of its first chunk.
   */
  countWords(brandId: string, words: string[], range: { after: number; upTo: number }) {
    return prepared<[object], WordCount>(
      this.#db,
      `SELECT chunk.rowid AS number, item.rowid AS document, item.file_mtime AS modifiedAt,
        octet_length(chunk_content) AS bytes, word.value AS word,
        (octet_length(chunk_content) - octet_length(replace(lower(chunk_content), lower(word.value), '')))
          / octet_length(word.value) AS count,
        chunk_index = 0 AND instr(lower(title), lower(word.value)) > 0 AS countInName
      FROM knowledge_chunks AS chunk
      CROSS JOIN knowledge_items AS item ON item.id = chunk.knowledge_item_id
      CROSS JOIN json_each(@words) AS word
      WHERE chunk.rowid > @after AND chunk.rowid <= @upTo AND item.brand_id = @brandId AND item.status = 'active'
        AND (countInName OR chunk_content LIKE '%' || word.value || '%')`,
    ).all({ ...range, brandId, words: JSON.stringify(words) })
  }

  /** Returns the chunks with these row numbers, in the same order. */
  passages(numbers: number[]) {
    return prepared<[string], PassageRow>(
      this.#db,
      `SELECT item.file_path AS filePath, item.title, item.source_url AS sourceUrl,
        chunk.chunk_index AS chunkIndex, chunk.chunk_content AS content
      FROM json_each(?) AS wanted
      CROSS JOIN knowledge_chunks AS chunk ON chunk.rowid = wanted.value
      CROSS JOIN knowledge_items AS item ON item.id = chunk.knowledge_item_id
      ORDER BY wanted.key`,
    ).all(JSON.stringify(numbers))
  }

  lastChunkNumber(): number {
    const sql = 'SELECT max(rowid) FROM knowledge_chunks'
    return prepared<[], number | null>(this.#db, sql).pluck().get() ?? 0
  }

  /**
   * Earlier versions stored a bare path or a UUID as the key. No index covers `file_path`, so the query walks the
   * keys outside the "brands/" range, of which there are usually none.
   */
  #withOldKeys(brandId: string, filePath: string) {
    return this.#rows(
      `WHERE rowid IN (
        SELECT rowid FROM knowledge_items WHERE id < 'brands/'
        UNION ALL SELECT rowid FROM knowledge_items WHERE id >= 'brands0'
      ) AND +brand_id = ? AND file_path = ?
      ORDER BY status = 'deleted'`,
      brandId,
      filePath,
    )
  }

  #rows(clauses: string, ...values: unknown[]) {
    return prepared<unknown[], KnowledgeRow>(this.#db, `SELECT * FROM knowledge_items ${clauses}`).all(
      ...values,
    )
  }
}
