import type { Database } from 'better-sqlite3'
import { z } from 'zod'
import type { Authenticate } from '../accounts/api'
import { json, jsonBody, ok, type Routes } from '../http/call'

const failureSchema = z.looseObject({ report_id: z.string().min(1) })
const eventSchema = z.object({
  type: z.enum(['track', 'identify']),
  payload: z.looseObject({ name: z.string().optional(), profileId: z.string() }),
})

/** The number of reports kept of each kind. Older ones are deleted at the next start. */
const KEPT_REPORTS = 10_000

/** Stores the application's reports of failed workflow runs and its usage events. */
export class Reports {
  readonly #db: Database
  readonly #now: () => number

  constructor(db: Database, now: () => number) {
    this.#db = db
    this.#now = now
    db.exec(`
      CREATE TABLE IF NOT EXISTS reports (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        kind TEXT NOT NULL,
        key TEXT,
        received_at TEXT NOT NULL,
        content TEXT NOT NULL,
        UNIQUE (kind, key)
      )
    `)
    const trim = db.prepare(`
      DELETE FROM reports WHERE kind = $kind AND id <= (
        SELECT id FROM reports WHERE kind = $kind ORDER BY id DESC LIMIT 1 OFFSET ${KEPT_REPORTS}
      )
    `)
    for (const kind of ['workflow_failure', 'usage_event']) trim.run({ kind })
  }

  /** A report that is repeated with the same key is stored once. */
  add(kind: 'workflow_failure' | 'usage_event', content: unknown, key: string | null = null) {
    this.#db
      .prepare('INSERT OR IGNORE INTO reports (kind, key, received_at, content) VALUES (?, ?, ?, ?)')
      .run(kind, key, new Date(this.#now()).toISOString(), JSON.stringify(content))
  }
}

export const reportRoutes = (authenticate: Authenticate, reports: Reports): Routes => ({
  'POST /api/v1/shared-workflows/:id/failures': authenticate((call, { account }) => {
    const report = jsonBody(call, failureSchema)
    reports.add(
      'workflow_failure',
      { ...report, workflow_id: call.params.id, account_id: account.id },
      report.report_id,
    )
    return ok(null)
  }),

  'POST /api/track': call => {
    reports.add('usage_event', jsonBody(call, eventSchema))
    return json(202, { code: 200, message: 'ok', data: null })
  },
})
