import { BRAND } from '../main/knowledge/testing'
import { chineseText, withKnowledge } from './support/knowledge'
import { timeWithStall } from './support/stalls'

export default () =>
  withKnowledge(async ({ knowledge, write }) => {
    for (let i = 0; i < 2000; i++) write(`${i}.md`, chineseText(19_800) + (i === 1999 ? '龙鳞甲' : ''))
    await knowledge.watch(BRAND)
    await knowledge.search({ brandId: BRAND, query: '' })
    console.log('Over 20,000 passages:')
    for (const [kind, query] of Object.entries({
      'three characters, rare': '龙鳞甲',
      'three characters, common': '一一。',
      'two characters, rare': '龙鳞',
      'two characters, common': '一一',
    }))
      console.log(`${kind}: ${await timeWithStall(() => knowledge.search({ brandId: BRAND, query }))}`)
  })
