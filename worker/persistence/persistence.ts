import { log } from '../log'
import { Checkpointer } from './checkpointer'
import { compactDatabase } from './compact-database'
import { openDatabase } from './open-database'
import { SqliteStore } from './sqlite-store'

export interface DatabasePaths {
  checkpointerDbPath?: string
  storeDbPath?: string
}

/** Opens the databases that hold the conversations and the agent's key-value store. */
export function initializePersistence(
  { checkpointerDbPath, storeDbPath }: DatabasePaths,
  onConversationsLost?: () => void,
) {
  const db = openDatabase(checkpointerDbPath, onConversationsLost)
  try {
    const checkpointer = new Checkpointer(db)
    const store = new SqliteStore(storeDbPath)
    compactDatabase(db).catch(error => log.warn('[Persistence] Compacting the conversations failed:', error))
    const close = () => {
      db.close()
      store.stop()
    }
    return { checkpointer, store, close }
  } catch (error) {
    db.close()
    throw error
  }
}

export type Persistence = ReturnType<typeof initializePersistence>
