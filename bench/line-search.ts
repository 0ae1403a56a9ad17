import { spawnSync } from 'node:child_process'
import { fastest } from './support/figures'
import { chineseText, withKnowledge } from './support/knowledge'
import { report } from './support/report'
import { timeWithStall } from './support/stalls'

export default () =>
  withKnowledge(async ({ ask, write, pathOf }) => {
    for (let i = 0; i < 2000; i++) write(`${i % 20}/${i}.md`, chineseText(8400) + (i % 100 ? '' : '龙鳞 Pro'))
    // The first search also starts the thread.
    for (const query of ['龙鳞', '龙鳞', 'pro', '龙.\\s']) {
      const time = await timeWithStall(async () => {
        const reply = await ask('globalSearch', { query, useRegex: query.includes('.') })
        if (reply.data?.data.length !== 20) throw new Error(`Unexpected reply: ${JSON.stringify(reply)}`)
      })
      const ripgrep = () => spawnSync('rg', ['--ignore-case', query, pathOf('')])
      const yardstick = ripgrep().error ? 'not installed' : `${fastest(ripgrep).toFixed(0)} ms`
      report(`${query} in 2,000 files with 50 MB`, `${time}; ripgrep ${yardstick}`)
    }
  })
