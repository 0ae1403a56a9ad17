import { BRAND } from '../main/knowledge/testing'
import { chineseText, withKnowledge } from './support/knowledge'
import { timeWithStall } from './support/stalls'

export default () =>
  withKnowledge(async ({ knowledge, write }) => {
    for (let i = 0; i < 5000; i++) write(`materials/${i % 20}/文档${i}.md`, chineseText(3400))
    console.log(`Tree of 5,000 files: ${await timeWithStall(() => knowledge.getTree(BRAND))}`)
    for (const state of ['an empty index', 'a full index'])
      console.log(
        `Rebuild of 5,000 documents of 10 KB over ${state}: ${await timeWithStall(() => knowledge.rebuildIndex(BRAND))}`,
      )
    console.log(`Check of the unchanged folder: ${await timeWithStall(() => knowledge.verify(BRAND))}`)
    console.log(`Start of the watch: ${await timeWithStall(() => knowledge.watch(BRAND))}`)
  })
