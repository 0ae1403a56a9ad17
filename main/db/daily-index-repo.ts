import { BaseRepository, given, pick, type Row } from './base-repository'

/** A table with one row for each subject, platform and business day. */
export abstract class DailyIndexRepo<Item extends { id: string }> extends BaseRepository<Item> {
  /** The fields that uniquely identify a row. */
  protected abstract readonly UPSERT_KEY_FIELDS: readonly (keyof Item & string)[]
  /** Default values for missing fields, used for new rows and for lookup keys. */
  protected abstract readonly defaults: Partial<Item>

  /** Skips the conversion: no column needs it, and thousands of rows are read at once. */
  override deserializeRow(row: Row): Item {
    return row as Item
  }

  create(record: Partial<Item>): Item {
    const row = this.#newRow(record)
    this.insert(row)
    return this.get(row.id)
  }

  update(id: string, fields: Partial<Item>): Item {
    this.get(id)
    this.write(id, { ...given(fields), updated_at: this.now() })
    return this.get(id)
  }

  upsert(record: Partial<Item>): Item {
    const existing = this.findByUniqueKey(this.#withDefaults(record))
    return existing ? this.update(existing.id, record) : this.create(record)
  }

  /** Finds a row by its key, including rows without a product, for which the unique index allows duplicates. */
  findByUniqueKey(record: Partial<Item>): Item | null {
    const condition = this.UPSERT_KEY_FIELDS.map(name => `${name} IS ?`).join(' AND ')
    const key = this.UPSERT_KEY_FIELDS.map(name => record[name] ?? null)
    return this.first(`SELECT * FROM ${this.safeTableName} WHERE ${condition}`, ...key) ?? null
  }

  /**
   * Replaces the stored rows with the counted ones. Unchanged rows are not rewritten, because a day is recounted for
   * every new answer and few of its rows change.
   */
  replaceAll(stored: readonly (Partial<Item> & { id: string })[], counted: readonly Partial<Item>[]) {
    const keyOf = (row: Partial<Item>) => this.UPSERT_KEY_FIELDS.map(name => row[name]).join(' ')
    const obsolete = new Map(stored.map(row => [keyOf(row), row]))
    const added: Partial<Item>[] = []
    for (const row of counted) {
      const key = keyOf(row)
      const existing = obsolete.get(key)
      obsolete.delete(key)
      if (!existing) added.push(row)
      else if ((Object.keys(row) as (keyof Item)[]).some(name => existing[name] !== row[name]))
        this.#writeCounts(existing.id, row)
    }
    for (const { id } of obsolete.values()) this.delete(id)
    this.#createAll(added)
  }

  /** Inserts many rows that all have the same fields. */
  #createAll(records: readonly Partial<Item>[]) {
    if (!records.length) return
    const rows = records.map(record => this.#newRow(record))
    const names = this.columns().filter(name => name in rows[0]!)
    const insert = this.prepare(
      `INSERT INTO ${this.safeTableName} (${names}) VALUES (${names.map(name => `@${name}`)})`,
    )
    for (const row of rows) insert.run(row)
  }

  /** Adds to a row's counters, creating the row if necessary. No counter goes below 0. */
  protected addDelta(
    key: Partial<Item>,
    delta: Partial<Item>,
    onNegative?: (counter: string, stored: number, delta: number) => void,
  ) {
    const stored = this.findByUniqueKey(this.#withDefaults(key))
    const counted: Record<string, unknown> = pick(key, this.UPSERT_KEY_FIELDS)
    for (const name of this.#counters()) {
      const current = Number(stored?.[name] ?? 0)
      const change = Number(delta[name] ?? 0)
      if (stored && current + change < 0) onNegative?.(name, current, change)
      counted[name] = Math.max(0, current + change)
    }
    if (stored) this.#writeCounts(stored.id, counted)
    else this.#createAll([counted as Partial<Item>])
  }

  /** Leaves out the key columns, because setting them rewrites every index of the table. */
  #writeCounts(id: string, row: object) {
    this.write(id, { ...row, updated_at: this.now() }, this.UPSERT_KEY_FIELDS)
  }

  /** Returns the counter fields: those that have a default value and are not part of the key. */
  #counters() {
    const names = Object.keys(this.defaults) as (keyof Item & string)[]
    return names.filter(name => !this.UPSERT_KEY_FIELDS.includes(name))
  }

  #newRow(record: Partial<Item>) {
    const now = this.now()
    return { ...this.#withDefaults(record), id: this.generateId(), created_at: now, updated_at: now }
  }

  #withDefaults(record: Partial<Item>): Partial<Item> {
    const filled = { ...record }
    for (const name in this.defaults) filled[name] ??= this.defaults[name]
    return filled
  }
}
