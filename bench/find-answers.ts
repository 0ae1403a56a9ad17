import { MS_PER_DAY } from '../common/business-day'
import type { EmotionCategory } from '../common/insights'
import { SearchResultRepo } from '../main/db/search-result-repo'
import { BRAND_ID, LAST_DAY, withAnswers } from './support/answers'
import { fastest } from './support/figures'
import { report } from './support/report'
import { millisecondsInShell } from './support/shell'

export default async function findAnswers() {
  const amounts = { answers: 100_000, days: 365, competitors: 4, references: 0 }
  await withAnswers(amounts, (db, file, statementsOf) => {
    const repo = new SearchResultRepo(db)
    const mentions = (mentionType: string) => (startIso: string, endIso: string) =>
      repo.findMentionRecords({ brandId: BRAND_ID, mentionType, startIso, endIso, pageNo: 1, pageSize: 10 })
    const emotions = (emotionCategory: EmotionCategory) => (startIso: string, endIso: string) =>
      repo.findEmotionAnswers({
        brandId: BRAND_ID,
        platformCode: 'all',
        emotionCategory,
        startIso,
        endIso,
        pageNo: 1,
        pageSize: 10,
      })

    for (const [name, find] of [
      ['findMentionRecords, mentioned', mentions('mentioned')],
      ['findMentionRecords, unmentioned', mentions('unmentioned')],
      ['findEmotionAnswers, positive', emotions(2)],
      ['findEmotionAnswers, any', emotions(3)],
    ] as const)
      for (const days of [7, 90, 365]) {
        const search = () => find(new Date(LAST_DAY - days * MS_PER_DAY).toISOString(), '2026')
        const time = fastest(search)
        const shell = millisecondsInShell(file, `${statementsOf(search).join(';')};`)
        report(
          `${name}, ${days} days (${search().total} of 100,000 answers)`,
          `${time.toFixed(0)} ms, its SQL in the sqlite3 shell ${shell.toFixed(0)} ms`,
        )
      }
  })
}
