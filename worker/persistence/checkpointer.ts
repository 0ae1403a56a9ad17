import type { RunnableConfig } from '@langchain/core/runnables'
import type {
  Checkpoint,
  CheckpointListOptions,
  CheckpointMetadata,
  CheckpointTuple,
  DeltaChannelHistory,
  PendingWrite,
} from '@langchain/langgraph-checkpoint'
import { SqliteSaver } from '@langchain/langgraph-checkpoint-sqlite'
import type { Database } from 'better-sqlite3'
import { omitMessagesFromCalls, omitMessagesFromCallWrites, restoreMessagesOfCalls } from './pending-calls'

// The root's writes to "messages" must stay: the message list is rebuilt from them.
const CLEANUP = [
  `DELETE FROM checkpoints WHERE thread_id = ? AND checkpoint_ns LIKE 'tools:%'`,
  `DELETE FROM writes WHERE thread_id = ?
     AND (checkpoint_ns LIKE 'tools:%' OR (checkpoint_ns = '' AND channel = '__pregel_tasks'))`,
]

/** The ids follow the computer's clock, so the newest id is not the latest one after the clock was set back. */
const LATEST = `SELECT checkpoint_id, max(rowid) FROM checkpoints WHERE thread_id = ? AND checkpoint_ns = ?`

const SUPERSEDED = ['checkpoints', 'writes'].map(
  table => `DELETE FROM ${table} WHERE thread_id = ? AND checkpoint_ns = ? AND checkpoint_id < ?`,
)

/**
 * The ancestors of a checkpoint, oldest first, back to the nearest one that holds the channel's whole value or whose own
 * history is known.
 */
const ANCESTORS = `
  WITH RECURSIVE chain (id, parent, depth, is_seed) AS (
    SELECT checkpoint_id, parent_checkpoint_id, 0, 0 FROM checkpoints
    WHERE thread_id = :thread AND checkpoint_ns = :namespace AND checkpoint_id = :checkpoint
    UNION ALL
    SELECT checkpoint_id, parent_checkpoint_id, depth + 1,
      json_type(CAST(checkpoint AS TEXT), '$.channel_values.' || json_quote(:channel)) IS NOT NULL
    FROM chain JOIN checkpoints ON thread_id = :thread AND checkpoint_ns = :namespace AND checkpoint_id = parent
    WHERE NOT is_seed AND id IS NOT :known
  )
  SELECT id, is_seed, task_id, type, CAST(value AS TEXT) AS value
  FROM chain
  LEFT JOIN writes ON thread_id = :thread AND checkpoint_ns = :namespace AND checkpoint_id = id AND channel = :channel
  WHERE depth > 0 AND (is_seed OR id IS :known OR task_id IS NOT NULL)
  ORDER BY depth DESC, task_id, idx
`

interface AncestorRow {
  id: string
  is_seed: number
  task_id: string | null
  type: string
  value: string
}

/** A run begins and ends with several reads of the same thread. */
const HISTORY_KEPT_MS = 5000

interface KnownHistory {
  checkpointId: string
  history: DeltaChannelHistory
  expiry: NodeJS.Timeout
}

/** Stores every step of every conversation. */
export class Checkpointer extends SqliteSaver {
  /** The histories that were read last. With old screenshots, one can have a hundred megabytes. */
  readonly #known = new Map<string, KnownHistory>()

  constructor(db: Database) {
    super(db)
    // The library creates its tables on the first read or write, but not before it deletes a thread.
    this.setup()
  }

  override async put(config: RunnableConfig, checkpoint: Checkpoint, metadata: CheckpointMetadata) {
    const stored = await super.put(config, omitMessagesFromCalls(checkpoint), metadata)
    const { thread_id, checkpoint_ns = '' } = config.configurable!
    // Each checkpoint of a sub-agent holds its whole message list, and only the latest one is ever read.
    if (checkpoint_ns.startsWith('tools:'))
      this.#deleteRows(SUPERSEDED, thread_id, checkpoint_ns, checkpoint.id)
    return stored
  }

  override putWrites(config: RunnableConfig, writes: PendingWrite[], taskId: string) {
    return super.putWrites(config, omitMessagesFromCallWrites(writes), taskId)
  }

  override async getTuple(config: RunnableConfig) {
    const tuple = await super.getTuple(config.configurable?.checkpoint_id ? config : this.#latest(config))
    return tuple && this.#complete(tuple)
  }

  #latest({ configurable: { thread_id, checkpoint_ns = '' } = {} }: RunnableConfig): RunnableConfig {
    const checkpoint_id = this.db.prepare(LATEST).pluck().get(thread_id, checkpoint_ns)
    return { configurable: { thread_id, checkpoint_ns, checkpoint_id } }
  }

  override async *list(config: RunnableConfig, options?: CheckpointListOptions) {
    for await (const tuple of super.list(config, options)) yield await this.#complete(tuple)
  }

  async #complete(tuple: CheckpointTuple) {
    const channels = ['messages']
    await restoreMessagesOfCalls(
      tuple,
      async () => (await this.getDeltaChannelHistory({ config: tuple.config, channels })).messages,
    )
    return tuple
  }

  /** Deletes what only an unfinished run needs, and returns the number of deleted rows. */
  cleanupSubagentCheckpoints(threadId: string): number {
    return this.#deleteRows(CLEANUP, threadId)
  }

  #deleteRows(statements: string[], ...values: string[]): number {
    return this.db.transaction(() =>
      statements.reduce((count, sql) => count + this.db.prepare(sql).run(...values).changes, 0),
    )()
  }

  /**
   * Returns the writes from which the message list is rebuilt at every read of a thread. The inherited method
   * decodes each earlier checkpoint on the way, which delays every answer in a long conversation by seconds.
   */
  override async getDeltaChannelHistory({
    config,
    channels,
  }: {
    config: RunnableConfig
    channels: string[]
  }) {
    const { thread_id, checkpoint_ns = '', checkpoint_id } = config.configurable ?? {}
    if (!checkpoint_id) return super.getDeltaChannelHistory({ config, channels })
    const histories: Record<string, DeltaChannelHistory> = {}
    for (const channel of channels) {
      const key = JSON.stringify([thread_id, checkpoint_ns, channel])
      const known = this.#known.get(key)
      const rows = this.db.prepare<object, AncestorRow>(ANCESTORS).all({
        thread: thread_id,
        namespace: checkpoint_ns,
        checkpoint: checkpoint_id,
        channel,
        known: known?.checkpointId ?? null,
      })
      const [first] = rows
      const isContinuation = !first?.is_seed && known?.checkpointId === (first?.id ?? checkpoint_id)
      const history: DeltaChannelHistory = isContinuation
        ? { ...known.history, writes: [...known.history.writes] }
        : { writes: [] }
      for (const { task_id, type, value } of rows)
        if (task_id !== null)
          history.writes.push([task_id, channel, await this.serde.loadsTyped(type, value)])
      if (first?.is_seed) {
        const seed = await this.get({ configurable: { thread_id, checkpoint_ns, checkpoint_id: first.id } })
        history.seed = seed?.channel_values[channel]
      }
      histories[channel] = history
      this.#remember(key, checkpoint_id, history)
    }
    return histories
  }

  #remember(key: string, checkpointId: string, history: DeltaChannelHistory) {
    clearTimeout(this.#known.get(key)?.expiry)
    const expiry = setTimeout(() => this.#known.delete(key), HISTORY_KEPT_MS).unref()
    this.#known.set(key, { checkpointId, history, expiry })
  }
}
