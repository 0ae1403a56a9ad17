import { existsSync, readFileSync, rmSync } from 'node:fs'
import { replaceFile } from '../../common/files'
import { log } from '../base/log'

/** A queued event, as stored in memory and in the pending file. */
export interface TrackingQueueEvent {
  id: string
  type: 'track' | 'identify'
  name?: string
  /** A hash, so that no account id leaves the machine. */
  profile_id: string
  properties: string
  created_at: string
  attempts: number
  status: 'pending'
}

const QUEUE_LIMIT = 500
export const MAX_ATTEMPTS = 5

/** Queues the most recent unsent events, oldest first, and saves them to a file so that they survive a quit. */
export class EventQueue {
  #events: TrackingQueueEvent[] = []
  #hasWarnedOfOverflow = false
  #hasLoaded = false

  constructor(private readonly pendingFile: string) {}

  get length() {
    return this.#events.length
  }

  first(count: number) {
    return this.#events.slice(0, count)
  }

  push(event: TrackingQueueEvent) {
    const isFull = this.#events.length >= QUEUE_LIMIT
    if (isFull) {
      this.#events.shift()
      if (!this.#hasWarnedOfOverflow)
        log.warn(`[TrackingManager] Memory queue limit (${QUEUE_LIMIT}) exceeded. Discarded oldest event.`)
    }
    this.#hasWarnedOfOverflow = isFull
    this.#events.push(event)
  }

  remove(ids: ReadonlySet<string>) {
    this.#events = this.#events.filter(({ id }) => !ids.has(id))
  }

  clear() {
    this.#events = []
  }

  /** Synchronous, so that crash handlers and the quit can rely on it. */
  saveSync() {
    if (!this.#events.length) return
    try {
      const pending = withoutDoubles([...this.#readUnloaded(), ...this.#events])
        .filter(({ attempts }) => attempts < MAX_ATTEMPTS)
        .slice(-QUEUE_LIMIT)
      replaceFile(this.pendingFile, JSON.stringify(pending, null, 2))
      log.info(`[TrackingManager] Saved ${pending.length} pending events to disk.`)
    } catch (error) {
      log.error('[TrackingManager] Failed to save pending events synchronously:', error)
    }
  }

  loadSync() {
    this.#hasLoaded = true
    if (!existsSync(this.pendingFile)) return
    try {
      const saved = this.#read()
      this.#events = withoutDoubles([...this.#events, ...saved]).slice(0, QUEUE_LIMIT)
      log.info(`[TrackingManager] Loaded ${saved.length} pending events from disk.`)
      rmSync(this.pendingFile)
    } catch (error) {
      log.error('[TrackingManager] Failed to load pending events:', error)
    }
  }

  /** Reads the events left by an earlier run, which must survive if this run saves before it has loaded them. */
  #readUnloaded() {
    try {
      return this.#hasLoaded ? [] : this.#read()
    } catch {
      return []
    }
  }

  #read(): TrackingQueueEvent[] {
    const saved = JSON.parse(readFileSync(this.pendingFile, 'utf8'))
    return Array.isArray(saved) ? saved : []
  }
}

/** Removes duplicates: an event saved by a crash handler may still be in memory when the file is read. */
const withoutDoubles = (events: TrackingQueueEvent[]) => [
  ...new Map(events.map(event => [event.id, event])).values(),
]
