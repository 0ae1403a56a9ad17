import {
  BaseStore,
  type GetOperation,
  type Item,
  type ListNamespacesOperation,
  type MatchCondition,
  type Operation,
  type OperationResults,
  type PutOperation,
  type SearchOperation,
} from '@langchain/langgraph-checkpoint'
import type { Database } from 'better-sqlite3'
import { openDatabase } from './open-database'

interface ItemRow {
  namespace: string
  key: string
  value: string
  created_at: string
  updated_at: string
}

const toDate = (sqliteTime: string) => new Date(`${sqliteTime.replace(' ', 'T')}Z`)

const toItem = (row: ItemRow): Item => ({
  namespace: row.namespace.split(':'),
  key: row.key,
  value: JSON.parse(row.value),
  createdAt: toDate(row.created_at),
  updatedAt: toDate(row.updated_at),
})

function doesMatch({ matchType, path }: MatchCondition, namespace: string[]): boolean {
  if (path.length > namespace.length || !['prefix', 'suffix'].includes(matchType)) return false
  const start = matchType === 'suffix' ? namespace.length - path.length : 0
  return path.every((segment, index) => segment === '*' || segment === namespace[start + index])
}

/** The agent's key-value store. The base class turns `get`, `put`, `search` and the rest into batches. */
export class SqliteStore extends BaseStore {
  readonly #db: Database

  constructor(dbPath?: string) {
    super()
    this.#db = openDatabase(dbPath)
    this.#db.exec(`
      CREATE TABLE IF NOT EXISTS store_items (
        namespace TEXT NOT NULL,
        key TEXT NOT NULL,
        value TEXT NOT NULL,
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now')),
        PRIMARY KEY (namespace, key)
      )
    `)
  }

  async batch<Operations extends Operation[]>(operations: Operations) {
    return operations.map(operation => this.#perform(operation)) as OperationResults<Operations>
  }

  override stop() {
    this.#db.close()
  }

  #perform(operation: Operation) {
    if ('value' in operation) return this.#put(operation)
    if ('key' in operation) return this.#get(operation)
    if ('namespacePrefix' in operation) return this.#search(operation)
    return 'matchConditions' in operation ? this.#listNamespaces(operation) : null
  }

  #get({ namespace, key }: GetOperation) {
    const row = this.#db
      .prepare<string[], ItemRow>('SELECT * FROM store_items WHERE namespace = ? AND key = ?')
      .get(namespace.join(':'), key)
    return row ? { ...toItem(row), namespace } : null
  }

  #put({ namespace, key, value }: PutOperation) {
    if (value === null)
      this.#db
        .prepare('DELETE FROM store_items WHERE namespace = ? AND key = ?')
        .run(namespace.join(':'), key)
    else
      this.#db
        .prepare(`
          INSERT INTO store_items (namespace, key, value) VALUES (?, ?, ?)
          ON CONFLICT (namespace, key) DO UPDATE SET value = excluded.value, updated_at = datetime('now')
        `)
        .run(namespace.join(':'), key, JSON.stringify(value))
  }

  #search({ namespacePrefix, filter = {}, limit = 10, offset = 0 }: SearchOperation) {
    const wanted = Object.entries(filter).map(([name, value]) => [`$.${JSON.stringify(name)}`, String(value)])
    return this.#db
      .prepare<unknown[], ItemRow>(`
        SELECT * FROM store_items
        WHERE namespace LIKE ? ${'AND json_extract(value, ?) = ? '.repeat(wanted.length)}
        ORDER BY updated_at DESC
        LIMIT ? OFFSET ?
      `)
      .all(`${namespacePrefix.join(':')}%`, ...wanted.flat(), limit, offset)
      .map(toItem)
  }

  #listNamespaces({ matchConditions = [], maxDepth, limit = 100, offset = 0 }: ListNamespacesOperation) {
    const names = this.#db
      .prepare<[], string>('SELECT DISTINCT namespace FROM store_items')
      .pluck()
      .all()
      .map(name => name.split(':'))
      .filter(namespace => matchConditions.every(condition => doesMatch(condition, namespace)))
      .map(namespace => namespace.slice(0, maxDepth).join(':'))
    return [...new Set(names)]
      .sort((a, b) => a.localeCompare(b))
      .slice(offset, offset + limit)
      .map(name => name.split(':'))
  }
}
