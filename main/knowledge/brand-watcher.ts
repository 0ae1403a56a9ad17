import { mkdirSync } from 'node:fs'
import { relative, sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { type FSWatcher, watch } from 'chokidar'
import type { WindowEvents } from '../../common/ipc/events'
import { log } from '../base/log'
import type { KnowledgeFolder } from './folder'

const QUIET_MS = 100
const REPORTS_PER_SLICE = 100
/** A writer that never pauses must not hold back the report forever. */
const LONGEST_BURST_MS = 1000

type EventType = WindowEvents['brand-files:changed']['eventType']

const isIgnored = (name: string) => /^\.|\/\.|~$|\.tmp|sqlite/.test(name)

/** A file that vanished and came back was replaced, which is a change. A new file stays new while it is written. */
function combine(earlier: string, later: string) {
  if (earlier === 'unlink' && later === 'add') return 'change'
  return earlier === 'add' && later === 'change' ? 'add' : later
}

/** Watches one brand's folder and reports every changed entry once a burst of changes is over. */
export class BrandWatcher {
  /** Resolves once changes are noticed, or when the watch has ended. */
  readonly ready: Promise<void>
  readonly #watcher: FSWatcher
  readonly #burst = new Map<string, string>()
  readonly #onChange: (eventType: EventType, filename: string) => void
  #burstStartedAt = 0
  #timer: NodeJS.Timeout | undefined
  #resolveReady = () => {}
  #isClosed = false

  constructor(
    readonly folder: KnowledgeFolder,
    onChange: (eventType: EventType, filename: string) => void,
  ) {
    this.#onChange = onChange
    this.ready = new Promise(resolve => (this.#resolveReady = resolve))
    mkdirSync(folder.brandDir, { recursive: true })
    const nameOf = (path: string) => relative(folder.brandDir, path).replaceAll(sep, '/')
    this.#watcher = watch(folder.brandDir, {
      ignoreInitial: true,
      followSymlinks: false,
      ignorePermissionErrors: true,
      ignored: path => isIgnored(nameOf(path)),
    })
      .on('ready', this.#resolveReady)
      .on('all', (event, path) => this.#note(event, nameOf(path)))
      .on('error', error => {
        log.error(`FSWatcher error for brand ${folder.brandId}:`, error)
        void this.close()
      })
  }

  get isClosed() {
    return this.#isClosed
  }

  /** Changes that were not reported yet are dropped. */
  async close() {
    this.#isClosed = true
    clearTimeout(this.#timer)
    this.#resolveReady()
    await this.#watcher.close()
  }

  #note(event: string, filename: string) {
    if (!filename || this.#isClosed) return
    if (!this.#burst.size) this.#burstStartedAt = performance.now()
    const earlier = this.#burst.get(filename)
    this.#burst.set(filename, earlier ? combine(earlier, event) : event)
    if (performance.now() - this.#burstStartedAt > LONGEST_BURST_MS) return
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.#report(), QUIET_MS)
  }

  async #report() {
    const burst = [...this.#burst]
    this.#burst.clear()
    for (const [index, [filename, event]] of burst.entries()) {
      if (index % REPORTS_PER_SLICE === 0) await nextTurn()
      if (this.#isClosed) return
      this.#onChange(event === 'change' ? 'change' : 'rename', filename)
    }
  }
}
