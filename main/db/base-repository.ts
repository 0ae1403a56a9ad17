import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { AppError } from '../../common/app-error'
import { prepared } from './prepared'

export type Row = Record<string, unknown>

/**
 * Base class for a table whose primary key is the text column `id`. A subclass names its table and the columns that
 * need conversion, and adds its own queries.
 */
export abstract class BaseRepository<Item extends object = Row> {
  protected abstract readonly tableName: string
  #columns?: string[]
  /** Columns that hold a boolean as 0 or 1. */
  protected readonly booleanFields: readonly string[] = ['is_default', 'enabled', 'is_favorite']
  /** Columns that store a list as JSON. A missing or invalid value is read as an empty list. */
  protected readonly listFields: readonly string[] = []

  constructor(protected readonly db: Database) {}

  get safeTableName() {
    if (!/^[a-z_]\w*$/i.test(this.tableName))
      throw new AppError('internal', `Invalid table name: ${this.tableName}`)
    return this.tableName
  }

  list(): Item[] {
    return this.all(`SELECT * FROM ${this.safeTableName} ORDER BY ${time('updated_at')} DESC`)
  }

  listOldestFirst(): Item[] {
    return this.all(`SELECT * FROM ${this.safeTableName} ORDER BY ${time('created_at')}, rowid`)
  }

  get(id: string): Item {
    const item = this.find(id)
    if (!item) throw this.notFound(id)
    return item
  }

  find(id: string): Item | undefined {
    return this.first(`SELECT * FROM ${this.safeTableName} WHERE id = ?`, id)
  }

  delete(id: string) {
    const { changes } = this.prepare(`DELETE FROM ${this.safeTableName} WHERE id = ?`).run(id)
    if (changes === 0) throw this.notFound(id)
  }

  listByBrandId(brandId: string): Item[] {
    return this.all(
      `SELECT * FROM ${this.safeTableName} WHERE brand_id = ? ORDER BY ${time('created_at')}, rowid`,
      brandId,
    )
  }

  deserializeRow(row: Row): Item {
    return this.convert<Item>(row)
  }

  /** Converts the columns that need it. `Result` is what the query selects. */
  protected convert<Result extends object>(row: Row): Result {
    const record = { ...row }
    for (const field of this.booleanFields)
      if (typeof record[field] === 'number') record[field] = record[field] === 1
    for (const field of this.listFields)
      if (field in record) {
        const value = this.parseJsonField(record, field)
        record[field] = Array.isArray(value) ? value : []
      }
    return record as Result
  }

  serializeRow(record: object): Row {
    const row: Row = { ...record }
    for (const field of this.booleanFields)
      if (typeof row[field] === 'boolean') row[field] = row[field] ? 1 : 0
    for (const field of this.listFields)
      if (field in row && typeof row[field] !== 'string')
        row[field] = JSON.stringify(Array.isArray(row[field]) ? row[field] : [])
    for (const field in row) row[field] ??= null
    return row
  }

  parseJsonField(row: object, field: string): unknown {
    const value = (row as Row)[field]
    if (typeof value !== 'string') return typeof value === 'object' ? value : null
    try {
      return JSON.parse(value)
    } catch {
      return null
    }
  }

  now() {
    return new Date().toISOString()
  }

  generateId(): string {
    return randomUUID()
  }

  protected notFound(id: string) {
    return new AppError('not_found', `${this.safeTableName} with id "${id}" not found`)
  }

  /** `Result` is what the query returns: a row, or the value of its only column after `pluck()`. */
  protected prepare<Result = Row>(sql: string) {
    return prepared<unknown[], Result>(this.db, sql)
  }

  /** Runs a query on this table and returns the converted rows. */
  protected all(sql: string, ...parameters: unknown[]): Item[] {
    return this.prepare(sql)
      .all(...parameters)
      .map(row => this.deserializeRow(row))
  }

  protected first(sql: string, ...parameters: unknown[]): Item | undefined {
    const row = this.prepare(sql).get(...parameters)
    return row && this.deserializeRow(row)
  }

  /** Inserts a record, ignoring fields that are not columns of the table. */
  protected insert(record: object) {
    const row = this.serializeRow(record)
    const names = this.columns().filter(name => name in row)
    this.prepare(
      `INSERT INTO ${this.safeTableName} (${names.map(quoted)}) VALUES (${names.map(name => `@${name}`)})`,
    ).run(row)
  }

  /** Updates a row with the given fields, ignoring those listed in `fixed` and those that are not columns. */
  protected write(id: string, fields: object, fixed: readonly string[] = []) {
    const row = { ...this.serializeRow(fields), id }
    const names = this.columns().filter(name => name in row && name !== 'id' && !fixed.includes(name))
    this.prepare(
      `UPDATE ${this.safeTableName} SET ${names.map(name => `${quoted(name)} = @${name}`)} WHERE id = @id`,
    ).run(row)
  }

  protected columns() {
    this.#columns ??= prepared<[string], string>(this.db, 'SELECT name FROM pragma_table_info(?)')
      .pluck()
      .all(this.safeTableName)
    return this.#columns
  }
}

/** Returns a sortable SQL expression for a time column, which may hold ISO 8601 or SQLite's format with a space. */
const time = (column: string) => `replace(${column}, ' ', 'T')`

const quoted = (name: string) => `"${name}"`

/** Returns the fields whose value is not undefined. */
export const given = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Fields>

/** Returns the named fields whose value is not undefined. */
export const pick = <Fields extends object, Name extends keyof Fields>(
  fields: Fields,
  names: readonly Name[],
) => given(Object.fromEntries(names.map(name => [name, fields[name]]))) as Partial<Pick<Fields, Name>>
