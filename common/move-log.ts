import type { WindowEvents } from './ipc/events'
import { followMoves, type KnowledgePath } from './knowledge-path'

/** Remembers where documents and folders went, so that work that was begun before can find them. */
export class MoveLog {
  readonly #changes: WindowEvents['knowledge:moved'][] = []

  add(change: WindowEvents['knowledge:moved']) {
    this.#changes.push(change)
  }

  /** Returns a function that tells where the entry is by then, or null once it was deleted. */
  track(brandId: string | undefined, path: KnowledgePath) {
    const first = this.#changes.length
    return () => {
      const later = this.#changes.slice(first).filter(change => change.brandId === brandId)
      return followMoves(
        path,
        later.flatMap(({ moves }) => moves),
      )
    }
  }
}
