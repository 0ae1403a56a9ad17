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
    '\uFEFF---\r\ntitle: 台灯\r\n---\r\n正文\r\n',
    '台灯',
    [],
    '正文\n',
  ],
  ['a heading that repeats the title', '---\ntitle: 台灯\n---\n# 台灯\n\n正文', '台灯', [], '正文'],
  [
    'a heading after a comment in a code block',
    '```sh\n# install\n```\n# 标题\n```\na\n```',
    '标题',
    [],
    '```sh\n# install\n```\n```\na\n```',
  ],
  [
    'a heading as plain text',
    '# **30\\*\\*40cm：**台灯 `A1` \\#1 #\n正文',
    '30**40cm：台灯 A1 #1',
    [],
    '正文',
  ],
  ['a heading below an introduction', '引言\n\n# 标题\n\n正文', '标题', [], '引言\n\n正文'],
  [
    'a second block, which supplies no fields',
    '---\ntitle: 一\n---\n上\n---\ntitle: 二\n---\n下',
    '一',
    [],
    '上\n下',
  ],
])('reads %s', (_, document, title, tags, body) => {
  expect(parseArticleFrontMatter(document)).toEqual({ title, tags, body })
})

test.each(['\nQ: 怎么选？\n\n看型号。\n', 'https://a.cn\n是官网。'])(
  'keeps the text %j between the rules with which a document begins',
  passage => {
    const body = `---\n${passage}\n---\n下`
    expect(parseArticleFrontMatter(body)).toEqual({ title: '未命名文章', tags: [], body })
  },
)

test.each(['Note: 请注意\n这是正文。', 'https://example.com/a', '- 一\n- 二'])(
  'keeps the passage %j between two rules',
  passage => {
    const body = `上\n---\n${passage}\n---\n下`
    expect(parseArticleFrontMatter(body)).toEqual({ title: '未命名文章', tags: [], body })
  },
)
