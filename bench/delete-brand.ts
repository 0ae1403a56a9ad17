import { monitorEventLoopDelay } from 'node:perf_hooks'
import { BrandRepo } from '../main/db/brand-repo'
import { BRAND_ID, withAnswers } from './support/answers'
import { report } from './support/report'

/** Deletes a brand with 100,000 answers in slices, beside the same deletion in one statement. */
export default async function deleteBrand() {
  for (const method of ['deleteInSlices', 'delete'] as const)
    await withAnswers({ answers: 100_000, days: 365, competitors: 3, references: 5 }, async db => {
      const delays = monitorEventLoopDelay({ resolution: 1 })
      delays.enable()
      const start = performance.now()
      await new BrandRepo(db)[method](BRAND_ID)
      const elapsedMs = performance.now() - start
      delays.disable()
      const stallMs = delays.count ? delays.max / 1e6 : elapsedMs
      report(method, `${(elapsedMs / 1000).toFixed(1)} s, longest stall ${stallMs.toFixed(0)} ms`)
    })
}
