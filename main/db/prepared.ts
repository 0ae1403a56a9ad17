import type { Database, Statement } from 'better-sqlite3'

const statements = new WeakMap<Database, Map<string, Statement>>()

/**
 * Returns the prepared statement for this SQL, cached per connection: repositories are created for every request, and
 * preparing costs several times as much as running. To keep the cache small, pass a list as one JSON parameter (`IN
 * (SELECT value FROM json_each(?))`) instead of one placeholder per item.
 */
export function prepared<Parameters extends unknown[] = unknown[], Row = unknown>(
  db: Database,
  sql: string,
): Statement<Parameters, Row> {
  let known = statements.get(db)
  if (!known) statements.set(db, (known = new Map()))
  let statement = known.get(sql)
  if (!statement) known.set(sql, (statement = db.prepare(sql)))
  return statement as unknown as Statement<Parameters, Row>
}
