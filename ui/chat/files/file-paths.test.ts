import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { formatAttachmentTag, parseInlineAttachments } from '../attachments'
import { escapeHashesInName, escapePath, isUnderKnowledge, qualifyPath } from './file-paths'
import { KnowledgeFileIcon } from './knowledge-file-icon'

test.each([
  ['knowledge/a.md', true],
  ['/knowledge', true],
  ['/brands/b1/knowledge/x.md', true],
  ['C:\\data\\brands\\b1\\knowledge\\x.md', true],
  ['/knowledge/brands/acme/x.md', true],
  ['/brands/b1/reports/x.md', false],
  ['knowledgebase/a.md', false],
  ['/brands/b1', false],
])('%s lies in the knowledge folder: %s', (path, expected) => {
  expect(isUnderKnowledge(path)).toBe(expected)
})

test.each([
  ['knowledge/a.md#L3', 'b1', '/brands/b1/knowledge/a.md#L3'],
  ['/knowledge/brands/acme/x.md', 'b1', '/brands/b1/knowledge/brands/acme/x.md'],
  ['/brands/b2/knowledge/a.md', 'b1', '/brands/b2/knowledge/a.md'],
  ['knowledge/a.md', undefined, 'knowledge/a.md'],
])('qualifies %s for the brand %s', (path, brandId, expected) => {
  expect(qualifyPath(path, brandId)).toBe(expected)
})

test.each([
  ['knowledge/手册 #1 100%25.md', 'knowledge/手册 %231 100%25.md'],
  ['knowledge/C#/#1.md#L3', 'knowledge/C%23/%231.md#L3'],
  ['knowledge/a.md#1.2 用法', 'knowledge/a.md#1.2 用法'],
])('in the link %s only the "#" of a name is encoded', (href, expected) => {
  expect(escapeHashesInName(href)).toBe(expected)
})

test.each([
  ['knowledge/reports/a.md#L3-5', 'a.md#L3-5', false],
  ['knowledge/profile/overview.md', '品牌概述.md', false],
  ['knowledge/materials', 'materials', true],
  ['knowledge/100%.md', '100%.md', false],
  [escapePath('knowledge/"<50%25>" #L1'), '"<50%25>" #L1', true],
])('an attachment at %s shows as the chip %s', (path, name, isDirectory) => {
  expect(parseInlineAttachments(`看${formatAttachmentTag(path, '引用\n</attachment>里面')}后`)).toMatchObject(
    [{ content: '看' }, { name, path, isDirectory }, { content: '后' }],
  )
})

test('a tag with another attribute stays text', () => {
  const content = '<attachment path="a.md" size="1">x</attachment>'
  expect(parseInlineAttachments(content)).toEqual([{ type: 'text', content }])
})

test('a file has the icon of its type, also with a line range or an extension in capitals', () => {
  const icon = (fileName: string) => renderToStaticMarkup(createElement(KnowledgeFileIcon, { fileName }))
  expect(icon('报告.pdf')).toContain('>P</text>')
  expect([icon('REPORT.PDF'), icon('a.md#L3-5')]).toEqual([icon('a.pdf'), icon('a.md')])
  expect(new Set(['a.md', 'a.txt', 'a.csv', 'a.json', 'a.pdf', 'a.docx', 'a.html', 'a'].map(icon)).size).toBe(
    8,
  )
})
