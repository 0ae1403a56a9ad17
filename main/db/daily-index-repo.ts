import { BaseRepository, given, pick, type Row } from './base-repository'

/** A table with one row for each subject, platform and business day. */
export abstract class DailyIndexRepo<Item extends { id: string }> extends BaseRepository<Item> {
  /** What makes a row the one of its subject and day. */
  protected abstract readonly UPSERT_KEY_FIELDS: readonly (keyof Item & string)[]
  /** Stand in for missing values of a new row, and of a key that is looked up. */
  protected abstract readonly defaults: Partial<Item>

  /** Thousands of rows are read at once, and none of their columns needs a conversion. */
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

  /** The unique index lets rows without a product stand side by side; this finds them again. */
  findByUniqueKey(record: Partial<Item>): Item | null {
    const condition = this.UPSERT_KEY_FIELDS.map(name => `${name} IS ?`).join(' AND ')
    const key = this.UPSERT_KEY_FIELDS.map(name => record[name] ?? null)
    return this.first(`SELECT * FROM ${this.safeTableName} WHERE ${condition}`, ...key) ?? null
  }

  /**
   * Puts the counted rows in place of the stored ones. A day is counted anew for every answer that comes in, which
   * changes few of its rows: the others aren't written again.
   */
  replaceAll(stored: readonly Item[], counted: readonly Partial<Item>[]) {
    const keyOf = (row: Partial<Item>) => this.UPSERT_KEY_FIELDS.map(name => row[name]).join(' ')
    const obsolete = new Map(stored.map(row => [keyOf(row), row]))
    const added: Partial<Item>[] = []
    for (const row of counted) {
      const existing = obsolete.get(keyOf(row))
      obsolete.delete(keyOf(row))
      if (!existing) added.push(row)
      else if (Object.entries(row).some(([name, value]) => existing[name as keyof Item] !== value))
        this.write(existing.id, { ...row, updated_at: this.now() })
    }
    for (const { id } of obsolete.values()) this.delete(id)
    this.#createAll(added)
  }

  /** Writes many new rows with the same fields. */
  #createAll(records: readonly Partial<Item>[]) {
    if (!records.length) return
    const rows = records.map(record => this.#newRow(record))
    const names = this.columns().filter(name => name in rows[0]!)
    const insert = this.prepare(
      `INSERT INTO ${this.safeTableName} (${names}) VALUES (${names.map(name => `@${name}`)})`,
    )
    for (const row of rows) insert.run(row)
  }

  /** Adds to the counters of a row, or makes it; no counter falls below 0. */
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
    if (stored) this.write(stored.id, { ...counted, updated_at: this.now() })
    else this.#createAll([counted as Partial<Item>])
  }

  /** What starts at a value of its own and is no part of the key. */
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
