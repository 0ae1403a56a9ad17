/*
 * Times the recalculation of one day's indices for a brand, first with 600 and then with 1440
 * answers on that day.
 */
import { isoToBeijingDate } from '../common/business-day'
import { IndexAggregationService } from '../main/analysis/index-aggregation-service'
import { analysisRepositories } from '../main/analysis/repositories'
import { BRAND_ID, LAST_DAY, withAnswers } from './support/answers'
import { fastest } from './support/figures'

/** Every result that the analysis returns rebuilds its day, and nothing else happens meanwhile. */
export default async function rebuildDay() {
  for (const answers of [600, 1440])
    await withAnswers({ answers, days: 1, competitors: 10, references: 20 }, db => {
      const indices = new IndexAggregationService(analysisRepositories(db))
      // `LAST_DAY` is noon UTC, which is 20:00 in Beijing, so both clocks show the same date.
      const day = isoToBeijingDate(new Date(LAST_DAY).toISOString())
      // The trailing call runs the transaction, so each timed run includes its commit.
      const time = fastest(() => db.transaction(() => indices.recalculateDayIndices(BRAND_ID, day))())
      console.log(`a day of ${answers} answers counted anew: ${time.toFixed(0)} ms`)
    })
}
