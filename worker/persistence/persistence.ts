import { SqliteSaver } from '@langchain/langgraph-checkpoint-sqlite'
import { openDatabase } from './open-database'
import { SqliteStore } from './sqlite-store'

export interface DatabasePaths {
  checkpointerDbPath?: string
  storeDbPath?: string
}

class Checkpointer extends SqliteSaver {
  /** The library creates its tables on the first read or write, but not before it deletes a thread. */
  createTables() {
    this.setup()
  }
}

// The root's writes to "messages" must stay: the message list is rebuilt from them.
const CLEANUP_STATEMENTS = [
  `DELETE FROM checkpoints WHERE thread_id = ? AND checkpoint_ns LIKE 'tools:%'`,
  `DELETE FROM writes WHERE thread_id = ?
     AND (checkpoint_ns LIKE 'tools:%' OR (checkpoint_ns = '' AND channel = '__pregel_tasks'))`,
]

/** Opens the databases that hold the conversations and the agent's key-value store. */
export function initializePersistence({ checkpointerDbPath, storeDbPath }: DatabasePaths) {
  const db = openDatabase(checkpointerDbPath)
  try {
    const checkpointer = new Checkpointer(db)
    checkpointer.createTables()
    const cleanups = CLEANUP_STATEMENTS.map(sql => db.prepare(sql))
    const store = new SqliteStore(storeDbPath)
    return {
      checkpointer,
      store,
      /** Deletes what only an unfinished run needs, and returns the number of deleted rows. */
      cleanupSubagentCheckpoints: db.transaction((threadId: string) =>
        cleanups.reduce((count, statement) => count + statement.run(threadId).changes, 0),
      ) as (threadId: string) => number,
      close() {
        db.close()
        store.stop()
      },
    }
  } catch (error) {
    db.close()
    throw error
  }
}

export type Persistence = ReturnType<typeof initializePersistence>
