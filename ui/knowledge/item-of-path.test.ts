import { expect, test } from 'vitest'
import { readKnowledgePath } from '../../common/knowledge-path'
import { itemOfPath } from './item-of-path'

test.each([
  ['materials/_parsed_report.docx.md', 'report'],
  ['materials/_parsed_v1.2.md', 'v1.2'],
  ['knowledge/profile/overview.md', '品牌概述'],
  ['materials/a.b.json', 'a.b'],
])('%s has the title %s', (path, title) => {
  expect(itemOfPath('brand', readKnowledgePath(path)).title).toBe(title)
})
