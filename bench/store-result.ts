/*
 * Times `persistAnalysisResult` for ten jobs on a day that already holds 600 or 1440 answers. All
 * jobs, with their answers and references, exist before the clock starts, so only the storing is
 * measured. The same jobs are then stored again with `deaggregateFirst` set, which gives the
 * figure for a re-analysis.
 */
import type { DeepAnalysisResult } from '../common/schemas/deep-analysis'
import { IndexAggregationService } from '../main/analysis/index-aggregation-service'
import { analysisRepositories } from '../main/analysis/repositories'
import { persistAnalysisResult } from '../main/analysis/store-result'
import { BRAND_ID, LAST_DAY, withAnswers } from './support/answers'
import { median } from './support/figures'
import { report } from './support/report'

/** Measures storing an analysis result. Each one rebuilds its whole day and blocks the main process meanwhile. */
export default async function storeResult() {
  for (const answers of [600, 1440])
    await withAnswers({ answers, days: 1, competitors: 10, references: 20 }, db => {
      const repositories = analysisRepositories(db)
      const indices = new IndexAggregationService(repositories)
      // Runs outside the timing, so that the first job does not pay for filling the indices.
      indices.backfillIndices()
      const jobs = Array.from({ length: 10 }, () => {
        const { id } = repositories.searchResultRepo.create({
          brand_id: BRAND_ID,
          platform_code: 'qwen',
          result_content: '净泉很好用。',
          completed_at: new Date(LAST_DAY).toISOString(),
        })
        for (let r = 0; r < 20; r++)
          repositories.searchResultRefRepo.create({
            search_result_id: id,
            ref_url: `https://site${r}.com/${id}`,
          })
        return repositories.jobRepo.create({ search_result_id: id, brand_id: BRAND_ID })
      })
      // The order matters: the second pass counts as a re-analysis only because the first has
      // already stored a result for each job.
      for (const deaggregateFirst of [false, true]) {
        const times = jobs.map(job => {
          const start = performance.now()
          persistAnalysisResult(repositories, indices, job, result, { deaggregateFirst })
          return performance.now() - start
        })
        // `median` sorts `times` in place, which does not affect the maximum. Of ten times it
        // picks the sixth smallest.
        report(
          `a ${deaggregateFirst ? 're-analysis' : 'result'} on a day of ${answers} answers`,
          `${median(times)} ms, at most ${Math.max(...times).toFixed(0)} ms`,
        )
      }
    })
}

/**
 * The ids and domains match the rows that `withAnswers` creates, `competitor-0` to `competitor-9`
 * and `site0.com` to `site19.com`. The brand ranks first and the competitors take ranks 2 to 11.
 */
const result: DeepAnalysisResult = {
  summary: '净泉出水快，竞品便宜。',
  keywords: ['净水器'],
  products: [
    { id: BRAND_ID, name: '净泉', rank: 1 },
    ...Array.from({ length: 10 }, (_, i) => ({ id: `competitor-${i}`, name: `竞品${i}`, rank: i + 2 })),
  ],
  sentiments: [
    {
      product_id: BRAND_ID,
      sentiment: 2,
      sentiment_kws: [
        { sentiment: 1, keyword: '静音' },
        { sentiment: 2, keyword: '贵' },
      ],
    },
  ],
  channels: Array.from({ length: 20 }, (_, i) => ({ domain: `site${i}.com`, name: `站点${i}` })),
}
