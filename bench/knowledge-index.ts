import { BRAND } from '../main/knowledge/testing'
import { chineseText, withKnowledge } from './support/knowledge'
import { report } from './support/report'
import { timeWithStall } from './support/stalls'

export default () =>
  withKnowledge(async ({ knowledge, write }) => {
    for (let i = 0; i < 5000; i++) write(`materials/${i % 20}/文档${i}.md`, chineseText(3400))
    report('Tree of 5,000 files', await timeWithStall(() => knowledge.getTree(BRAND)))
    for (const state of ['an empty index', 'a full index'])
      report(
        `Rebuild of 5,000 documents of 10 KB over ${state}`,
        await timeWithStall(() => knowledge.rebuildIndex(BRAND)),
      )
    report('Check of the unchanged folder', await timeWithStall(() => knowledge.verify(BRAND)))
    report('Start of the watch', await timeWithStall(() => knowledge.watch(BRAND)))
  })
