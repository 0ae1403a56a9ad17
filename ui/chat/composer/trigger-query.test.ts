import { Schema } from '@tiptap/pm/model'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { expect, test } from 'vitest'
import { detectQuery } from './trigger-query'

const schema = new Schema({
  nodes: { doc: { content: 'paragraph' }, paragraph: { content: 'text*' }, text: {} },
})

test.each([
  ['@', '@'],
  ['请看@手册', '@手册'],
  ['@品牌知识/Faq', '@品牌知识/Faq'],
  ['你好，/seo', '/seo'],
  ['官网是https://liye.example/产品/台灯', undefined],
  ['https://liye.example/@liye?next=/a', undefined],
  ['liye.example/', undefined],
  ['me@liye.example', undefined],
  ['官网/品牌', undefined],
  ['@手册和me@liye.example', '@手册和me@liye.example'],
])('after "%s", the list opens for %j', (typed, query) => {
  const doc = schema.node('doc', null, schema.node('paragraph', null, schema.text(typed)))
  const found = detectQuery(EditorState.create({ doc, selection: TextSelection.atEnd(doc) }))
  expect(found && doc.textBetween(found.range.from, found.range.to)).toBe(query ?? null)
})
