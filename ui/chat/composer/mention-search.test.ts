import { expect, test } from 'vitest'
import { readKnowledgePath } from '../../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { flattenTree, searchMentions } from './mention-search'

const node = (name: string, children?: KnowledgeTreeNode[]): KnowledgeTreeNode => ({
  id: readKnowledgePath(name),
  name: name.split('/').pop()!,
  path: readKnowledgePath(name),
  kind: children ? 'dir' : 'file',
  children,
})

const items = flattenTree([
  node('品牌知识', [node('品牌知识/Faq.MD'), node('品牌知识/手册.pdf'), node('品牌知识/README')]),
  node('知识总览.txt'),
])

test.each([
  ['all', '', ['品牌知识', 'Faq.MD', '知识总览.txt']],
  ['all', '知识', ['知识总览.txt', '品牌知识', 'Faq.MD']],
  ['file', ' fAQ ', ['Faq.MD']],
  ['dir', '知识', ['品牌知识']],
  ['all', '品牌知识/f', ['Faq.MD']],
  ['all', '手册', []],
] as const)('searches %s entries for "%s"', (filter, text, names) => {
  expect(searchMentions(items, filter, text).map(item => item.name)).toEqual(names)
})

test('offers the first 50 of equally good matches', () => {
  const many = flattenTree(Array.from({ length: 60 }, (_, index) => node(`${index}.md`)))
  expect(searchMentions(many, 'all', 'knowledge')).toEqual(many.slice(0, 50))
})
