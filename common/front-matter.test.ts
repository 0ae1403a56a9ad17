import { expect, test } from 'vitest'
import { parseArticleFrontMatter } from './front-matter'

test.each([
  [
    'a quoted title and bracketed tags',
    '---\ntitle: "台灯"\ntags: [\'a\', "b", ]\n---\n# 标题\n正文',
    '台灯',
    ['a', 'b'],
    '# 标题\n正文',
  ],
  [
    'a tag list that ends at the next key',
    '---\ntags:\n  - a\n\n  - "b"\nby:\n  - c\n---\n## 标题\n\n  正文',
    '标题',
    ['a', 'b'],
    '正文',
  ],
  [
    'Windows line ends and a byte order mark',
    '\uFEFF---\r\ntitle:台灯\r\n---\r\n正文\r\n',
    '台灯',
    [],
    '正文\n',
  ],
  ['tags below a Chinese name', '---\n分类: 家电\ntags: 台灯\n---\n正文', '文档', ['台灯'], '正文'],
  ['tags below an empty field', '---\n分类:\ntags: 台灯\n---\n正文', '文档', ['台灯'], '正文'],
  ['a heading that repeats the title', '---\ntitle: 台灯\n---\n# 台灯\n\n正文', '台灯', [], '正文'],
  [
    'a heading after a comment in a code block',
    '- 安装\n  ```sh\n  # install\n  ```\n\n# 标题\n```\n# a\n```',
    '标题',
    [],
    '- 安装\n  ```sh\n  # install\n  ```\n\n```\n# a\n```',
  ],
  [
    'a heading as plain text',
    '# **30\\*\\*40cm：**[台灯](https://a.cn) `A1` \\#1 #\n正文',
    '30**40cm：台灯 A1 #1',
    [],
    '正文',
  ],
  ['a heading below an introduction', '引言\n\n# 标题\n\n正文', '标题', [], '引言\n\n正文'],
  [
    'a first section named like the document',
    '# 文档\n\n上\n\n# 价格\n\n下',
    '文档',
    [],
    '上\n\n# 价格\n\n下',
  ],
])('reads %s', (_, document, title, tags, body) => {
  expect(parseArticleFrontMatter(document, '文档')).toMatchObject({ title, tags, body })
})

test('a first section after which the agent has named the file is the title', () => {
  const document = '# 台灯，怎么选？\n\n上\n\n# 价格\n\n下'
  const article = parseArticleFrontMatter(document, '台灯怎么选_20260518')
  expect(article).toMatchObject({ title: '台灯，怎么选？', body: '上\n\n# 价格\n\n下' })
})

test.each([
  '正文',
  '# 简介\n\n上\n\n# 价格\n\n下',
  '## 简介\n\n上\n\n## 价格\n\n下',
  '引言\n\n## 简介\n\n上',
  '## 摘要\n\n上\n\n# 附录\n\n下',
  '---\n\nQ: 怎么选？\n\n看型号。\n\n---\n下',
  '---\nhttps://a.cn\n是官网。\n---\n下',
  '---\nQ: 怎么选？\nA: 看型号。\n---\n下',
  '---\n说明: 价格以门店为准。\n\n请先预约。\n---\n下',
  '---\nNote: Prices may change.\n---\n下\ntags: 无\n\n---\n',
  '---\niPhone: 5999元\n---\n下',
  '上\n---\nQ: 怎么选？\nA: 看型号。\n---\n下',
])('names the article %j like its document and keeps every line', document => {
  const { title, body, text } = parseArticleFrontMatter(document, '文档')
  expect([title, body, text]).toEqual(['文档', document, document])
})

test.each([
  ['---\ntitle: 台灯*A1*\n---\n## 简介\n\n正文', '# 台灯\\*A1\\*\n\n## 简介\n\n正文'],
  ['---\ntitle: 台灯\n---\n# 台灯\n\n正文', '# 台灯\n\n正文'],
])('a file of its own shows the title of %j once', (document, text) => {
  expect(parseArticleFrontMatter(document, '文档').text).toBe(text)
})

test('a long list below a rule is read in a moment', { timeout: 5000 }, () => {
  const document = `---\nname: 台灯\n${'title: 台灯\n'.repeat(30_000)}`
  expect(parseArticleFrontMatter(document, '文档').body).toBe(document)
})
