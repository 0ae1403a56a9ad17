import { expect, test } from 'vitest'
import {
  getDisplayPath,
  getSystemFileDisplayName,
  isSupportedFile,
  isSystemFile,
  isTextIndexable,
} from './knowledge'

test.each([
  ['knowledge/profile/overview.md', '品牌画像/品牌概述.md'],
  ['knowledge/profile/confirmed-gaps.json', '品牌画像/信息缺口确认.json'],
  ['reports/q1.md', '分析报告/q1.md'],
  ['profile', '品牌画像'],
  ['notes/a.md', 'notes/a.md'],
])('%s shows as %s', (path, shown) => {
  expect(getDisplayPath(path)).toBe(shown)
})

test('system files are matched exactly, with or without the folder prefix', () => {
  const paths = ['profile/overview.md', 'knowledge/profile/overview.md', 'profile/Overview.md', 'constructor']
  expect(paths.map(isSystemFile)).toEqual([true, true, false, false])
  expect(['knowledge/products/overview.md', 'products/other.md'].map(getSystemFileDisplayName)).toEqual([
    '产品矩阵概览',
    null,
  ])
})

test('the file type is the text after the last dot, ignoring case', () => {
  const names = ['REPORT.PDF', 'Notes.MD', 'README', 'v1.2/README']
  expect(names.map(isSupportedFile)).toEqual([true, true, false, false])
  expect(names.map(isTextIndexable)).toEqual([false, true, false, false])
})
