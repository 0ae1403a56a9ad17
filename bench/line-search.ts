import { spawnSync } from 'node:child_process'
import { fastest } from './support/figures'
import { chineseText, withKnowledge } from './support/knowledge'
import { report } from './support/report'
import { timeWithStall } from './support/stalls'

const RUNS = 10

/** Searches the lines of 50 MB, and compares repeated searches with those of ripgrep. */
export default () =>
  withKnowledge(async ({ ask, write, pathOf }) => {
    for (let i = 0; i < 2000; i++) write(`${i % 20}/${i}.md`, chineseText(8400) + (i % 100 ? '' : '龙鳞 Pro'))
    async function search(query: string) {
      const start = performance.now()
      const reply = await ask('globalSearch', { query, useRegex: query.includes('.') })
      if (reply.data?.data.length !== 20) throw new Error(`Unexpected reply: ${JSON.stringify(reply)}`)
      return performance.now() - start
    }
    report(
      'first search in 2,000 files with 50 MB, which starts the thread',
      await timeWithStall(() => search('龙鳞')),
    )
    for (const query of ['龙鳞', 'pro', '龙.\\s']) {
      const times: number[] = []
      while (times.length < RUNS) times.push(await search(query))
      const ripgrep = () => spawnSync('rg', ['--ignore-case', query, pathOf('')])
      const yardstick = ripgrep().error ? 'not installed' : `${fastest(ripgrep, RUNS).toFixed(0)} ms`
      report(`${query}, fastest of ${RUNS}`, `${Math.min(...times).toFixed(0)} ms; ripgrep ${yardstick}`)
    }
  })
