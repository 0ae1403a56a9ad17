import { BRAND } from '../main/knowledge/testing'
import { chineseText, withKnowledge } from './support/knowledge'
import { report } from './support/report'
import { timeWithStall } from './support/stalls'

export default () =>
  withKnowledge(async ({ knowledge, write }) => {
    for (let i = 0; i < 2000; i++) write(`${i}.md`, chineseText(19_800) + (i === 1999 ? '龙鳞甲' : ''))
    await knowledge.watch(BRAND)
    await knowledge.search({ brandId: BRAND, query: '' })
    for (const [kind, query] of Object.entries({
      'three characters, rare': '龙鳞甲',
      'three characters, common': '一一一',
      'two characters, rare': '龙鳞',
      'two characters, common': '一一',
      'a question': '龙鳞甲多少钱一一件',
    }))
      report(
        `${kind}, 20,000 passages`,
        await timeWithStall(() => knowledge.search({ brandId: BRAND, query })),
      )
  })
