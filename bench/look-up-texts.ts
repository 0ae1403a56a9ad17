import chinese from '../ui/locales/zh-CN/workspace.json'
import { text } from '../ui/texts'
import { report } from './support/report'

const LOOKUPS = 100_000

export default function lookUpTexts() {
  const t = text('workspace', 'common')
  const times = (work: (count: number) => unknown) => {
    const runs = Array.from({ length: 5 }, () => {
      const start = performance.now()
      for (let i = 0; i < LOOKUPS; i++) work(i)
      return performance.now() - start
    })
    return Math.min(...runs)
  }
  const looked = times(i => t('knowledge.search.matchesSummary', { count: i, matches: i * 2 }))
  const bare = times(i =>
    chinese['knowledge.search.matchesSummary']
      .replace('{{count}}', String(i))
      .replace('{{matches}}', String(i * 2)),
  )
  report('100,000 texts looked up, two values each', `${looked.toFixed(0)} ms`)
  report(
    'replacing the values in a known text',
    `${bare.toFixed(0)} ms (${(looked / bare).toFixed(1)} times)`,
  )
}
