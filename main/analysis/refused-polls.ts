import type { AnalysisQueue } from '../../common/insights'
import type { AnalysisJob } from '../db/analysis-job-repo'

const MAX_REFUSED_POLLS = 10

/**
 * The submitted jobs whose polls get nowhere for a reason of their own. A job that has had too many of them is set aside:
 * it no longer blocks the others, but is still polled in turn.
 */
export class RefusedPolls {
  /** The least recently polled job comes first. */
  readonly #jobs = new Map<string, { brandId: string; polls: number; reason: string | null }>()

  /** `reason` tells the user why the answer can't be analysed. */
  note({ id, brand_id: brandId }: AnalysisJob, reason: string | null = null) {
    const polls = (this.#jobs.get(id)?.polls ?? 0) + 1
    this.#jobs.delete(id)
    this.#jobs.set(id, { brandId, polls, reason })
  }

  forget({ id }: AnalysisJob) {
    this.#jobs.delete(id)
  }

  has({ id }: AnalysisJob) {
    return this.#jobs.has(id)
  }

  isSetAside({ id }: AnalysisJob) {
    return (this.#jobs.get(id)?.polls ?? 0) >= MAX_REFUSED_POLLS
  }

  /** Returns the jobs whose turn it is among those that are set aside. Forgets the jobs that are no longer submitted. */
  nextSetAside(submitted: AnalysisJob[], most: number): AnalysisJob[] {
    const byId = new Map(submitted.map(job => [job.id, job]))
    for (const id of this.#jobs.keys()) if (!byId.has(id)) this.#jobs.delete(id)
    const known = [...this.#jobs.keys()].map(id => byId.get(id)!)
    return known.filter(job => this.isSetAside(job)).slice(0, most)
  }

  /** Counts the answers that can't be analysed, each brand's with the latest reason. */
  countByBrand(): AnalysisQueue['refused'] {
    const refused: AnalysisQueue['refused'] = {}
    for (const { brandId, reason } of this.#jobs.values())
      if (reason) refused[brandId] = { count: (refused[brandId]?.count ?? 0) + 1, reason }
    return refused
  }
}
