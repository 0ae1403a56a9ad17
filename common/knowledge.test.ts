import { expect, test } from 'vitest'
import {
  getDisplayPath,
  getSystemFileDisplayName,
  isSupportedFile,
  isSystemFile,
  isTextIndexable,
  KNOWLEDGE_SYSTEM_DIR_PATHS,
} from './knowledge'
import { childPath, KNOWLEDGE_ROOT, type KnowledgePath, readKnowledgePath } from './knowledge-path'

test.each([
  ['knowledge/profile/overview.md', '品牌画像/品牌概述.md'],
  ['knowledge/profile/confirmed-gaps.json', '品牌画像/信息缺口确认.json'],
  ['knowledge/reports/q1.md', '分析报告/q1.md'],
  ['knowledge/profile', '品牌画像'],
  ['knowledge/knowledge/profile/overview.md', 'knowledge/profile/overview.md'],
])('%s shows as %s', (path, shown) => {
  expect(getDisplayPath(path as KnowledgePath)).toBe(shown)
})

test('every brand has the same folders, in this order', () => {
  expect(KNOWLEDGE_SYSTEM_DIR_PATHS.map(getDisplayPath)).toEqual([
    '原始物料与素材',
    '品牌画像',
    '竞品分析',
    '产品信息',
    '经验与案例',
    '分析报告',
    'GEO 内容',
  ])
})

test('system files are matched exactly', () => {
  const names = ['profile/overview.md', 'knowledge/profile/overview.md', 'profile/Overview.md', 'constructor']
  const paths = names.map(name => childPath(KNOWLEDGE_ROOT, name))
  expect(paths.map(isSystemFile)).toEqual([true, false, false, false])
  expect(paths.map(getSystemFileDisplayName)).toEqual(['品牌概述', null, null, null])
})

test('a path may be written without its first folder or with slashes around it', () => {
  const written = [
    'a/b.md',
    'knowledge/a/b.md',
    '/knowledge/a/b.md',
    'a/b.md/',
    '',
    'knowledge/knowledge/b.md',
  ]
  const [same, root, nested] = ['knowledge/a/b.md', 'knowledge', 'knowledge/knowledge/b.md']
  expect(written.map(readKnowledgePath)).toEqual([same, same, same, same, root, nested])
})

test('the file type is the text after the last dot, ignoring case', () => {
  const names = ['REPORT.PDF', 'Notes.MD', 'README', 'v1.2/README']
  expect(names.map(isSupportedFile)).toEqual([true, true, false, false])
  expect(names.map(isTextIndexable)).toEqual([false, true, false, false])
  const types = ['md', 'txt', 'csv', 'json', 'html', 'docx', 'pdf', 'png', 'doc']
  expect(types.filter(type => isSupportedFile(`a.${type}`))).toEqual(types.slice(0, 7))
  expect(types.filter(type => isTextIndexable(`a.${type}`))).toEqual(types.slice(0, 5))
})
