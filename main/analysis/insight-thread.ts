import { workerData as databaseFile } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { serveRequests } from '../base/serve-requests'
import { configure } from '../db/app-database'
import { analysisRepositories } from './repositories'
import { type SlowQueryRequest, slowQueries } from './slow-queries'

const db = new Database(databaseFile, { readonly: true })
configure(db)
const queries = slowQueries(analysisRepositories(db))

// In a transaction, all statements of a query see the same rows while the main process writes.
serveRequests(db.transaction(({ name, query }: SlowQueryRequest) => queries[name](query as never)))
