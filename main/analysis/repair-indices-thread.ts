import Database from 'better-sqlite3'
import { serveRequests } from '../base/serve-requests'
import { configure } from '../db/app-database'
import { type Repair, repair } from './repair-indices'

export async function repairFile({ file, name }: { file: string; name: Repair }) {
  const db = new Database(file)
  try {
    configure(db)
    repair(db, name)
  } finally {
    db.close()
  }
}

serveRequests(repairFile)
