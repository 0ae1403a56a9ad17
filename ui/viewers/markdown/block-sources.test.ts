// @vitest-environment jsdom
import { Fragment } from '@tiptap/pm/model'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { expect, test } from 'vitest'
import { BlockSources } from './block-sources'
import { toggleList } from './commands'
import { schema } from './schema'

async function open(text: string) {
  const sources = new BlockSources()
  const state = EditorState.create({ doc: await sources.read(text, async () => {}) })
  return {
    doc: state.doc,
    /** Returns the file after changes of the document, each of which is saved. */
    write(...changes: ((tr: EditorState['tr']) => unknown)[]) {
      let { doc } = state
      let file = ''
      for (const change of changes) {
        const { tr } = EditorState.create({ doc })
        change(tr)
        sources.follow(doc, tr.doc)
        doc = tr.doc
        file = sources.write(doc)
      }
      return file
    },
    find(text: string) {
      let found = -1
      state.doc.descendants((node, place) => {
        const index = node.text?.indexOf(text) ?? -1
        if (index >= 0) found = place + index
      })
      return found
    },
  }
}

test.each([
  ['a table with wide columns', '| 甲   | 乙 |\n|------|:--:|\n| 字@ | 2  |\n'],
  ['a list with other signs', '+   甲\n+   字@\n\n    第二段\n\n1) 丙\n'],
  ['a heading with a line below it', '字@\n===\n正文\n'],
  ['text with escapes and references', '1\\*2 &amp; __粗__ 字@[链接][a]\n\n[a]: <https://a.cn> "提示"'],
  ['a quote with Windows line ends', '# 标题\r\n\r\n> 甲\r\n> 字@\r\n'],
  ['prices and sizes', '$5 和 $10，30*20*10，3~5天或7~9天，{A} 字@\n'],
  ['a document without a last line end', '甲\n\n\n\n字@'],
  ['text below a heading that follows a definition', '[a]: https://a.cn\n标题\n===\n甲\n\n字@\n'],
  ['a passage between two rules at the start', '---\n标题: 台灯\n---\n\n字@\n'],
  ['a footnote that does not exist', '*甲*[^1]，**粗**字@　\n'],
  ['one of the definitions in a file with Windows line ends', '[a]: https://a.cn/@\r\n[b]: b\r\n'],
])('one letter typed into %s changes one letter of the file', async (_, text) => {
  const { write, find } = await open(text)
  expect(write(tr => tr.insertText('新', find('@')))).toBe(text.replace('@', '新@'))
})

test('adding and deleting rows leaves the other rows of a table as they were written', async () => {
  const text = '|甲   |  乙|\n|-----|---|\n|a    |  1|\n|b@   |  2|\n|c    |  3|\n'
  const { write, find, doc } = await open(text)
  const place = doc.resolve(find('b@')).before(-1)
  const row = doc.nodeAt(place)!
  const empty = row.copy(Fragment.from(row.children.map(cell => cell.type.create())))
  expect(write(tr => tr.insert(place, empty))).toBe(text.replace('|b@', '| | |\n|b@'))
  expect(write(tr => tr.delete(place, place + row.nodeSize))).toBe(text.replace(/.*@.*\n/, ''))
})

test.each([
  ['bold text that ends inside a word', '中（文）字', 1, 4, 'italic', '中<em>（文）</em>字\n'],
  ['bold text next to Chinese punctuation', '中（文）字', 1, 4, 'bold', '中**（文）**字\n'],
  ['text with signs of Markdown', '*a* # 1. [b]', 0, 0, 'bold', '\\*a\\* # 1. [b]\n'],
] as const)('%s reads as it was shown', async (_, text, from, to, mark, written) => {
  const { write } = await open('')
  const file = write(tr => tr.insertText(text).addMark(1 + from, 1 + to, schema.marks[mark].create()))
  expect(file).toBe(written)
  expect((await open(file)).doc.textContent).toBe(text)
})

test('only text that Markdown cannot express otherwise becomes HTML', async () => {
  const { write, find } = await open('*甲*与__乙__\n中（文）字\n')
  const place = find('（文）')
  const file = write(tr => tr.addMark(place, place + 3, schema.marks.italic.create()))
  expect(file).toBe('*甲*与__乙__\n中<em>（文）</em>字\n')
})

test.each([
  ['甲\n\n乙\n', 'task', '- [ ] 甲\n- [ ] 乙\n'],
  ['- [x] 甲\n- [ ] 乙\n', 'ordered', '1. 甲\n2. 乙\n'],
  ['- 甲\n- 乙\n', 'bullet', '甲\n\n乙\n'],
  ['  <div>\n甲\n</div>\n', 'bullet', '- <div>\n  甲\n  </div>\n'],
  ['- ```\n  码\n  ```\n- 乙\n', 'task', '- ```\n  码\n  ```\n- [ ] 乙\n'],
] as const)('%j becomes a list of the kind "%s", or plain text again', async (text, kind, expected) => {
  const { write, doc } = await open(text)
  let change!: EditorState['tr']
  const selection = TextSelection.between(doc.resolve(0), doc.resolve(doc.content.size))
  const state = EditorState.create({ doc, selection })
  toggleList(kind)(state, tr => (change = tr))
  expect(write(tr => change.steps.forEach(step => tr.step(step)))).toBe(expected)
})

test.each([
  ['lists stay two lists', '- 甲\r\n\r\n中间\r\n\r\n  -   乙\r\n', '- 甲\r\n\r\n*   乙\r\n'],
  ['two pieces of code stay two', '    甲\n\n中间\n\n    乙\n', '    甲\n\n```\n乙\n```\n'],
  ['a list and an indented paragraph stay as they are', '- 甲\n\n中间\n\n 乙\n', '- 甲\n\n 乙\n'],
  ['indented HTML stays below a list', '- 甲\n\n中间\n\n  <hr>\n', '- 甲\n\n<hr>\n'],
])('when a paragraph between them is deleted, %s', async (_, text, expected) => {
  const { write, find, doc } = await open(text)
  const start = doc.resolve(find('中间')).before()
  expect(write(tr => tr.delete(start, start + 4))).toBe(expected)
})

test('text below a heading stays on the next line after an undo, even if its link has no target any more', async () => {
  const { write, find } = await open('# 甲\n乙[链接][a]\n\n[a]: https://a.cn\n')
  const place = find('乙')
  const type = (text: string, place: number) => (tr: EditorState['tr']) => tr.insertText(text, place)
  const file = write(type('1', place), type('x', find('[a]:') + 1), type('2', place), tr =>
    tr.delete(place, place + 1),
  )
  expect(file).toBe('# 甲\n1乙[链接][a]\n\nx[a]: https://a.cn\n')
})

test('HTML that the user replaces by two paragraphs is written once', async () => {
  const { write, doc } = await open('<hr>\n')
  const paragraphs = ['甲', '乙'].map(text => schema.nodes.paragraph.create(null, schema.text(text)))
  const file = write(
    tr => tr.insertText('甲\n\n乙', 1, doc.content.size - 1),
    tr => tr.replaceWith(0, tr.doc.content.size, paragraphs),
  )
  expect(file).toBe('甲\n\n乙\n')
})

test('a formula that begins with more dollar signs than it ends with does not take in the text below it', async () => {
  const { write } = await open('$$\nx\n$$\n\n甲\n')
  expect(write(tr => tr.insertText('$$', 1))).toBe('$$$$\nx\n$$\n$$$$\n\n甲\n')
})

test('front matter gets to the top of a file that began with blank lines', async () => {
  const { write, doc } = await open('\n\n甲\n')
  const properties = schema.nodes.frontMatter.create({ isFirst: true }, schema.text('title: 题'))
  expect(write(tr => tr.replaceWith(0, doc.content.size, [properties, doc.firstChild!]))).toBe(
    '---\ntitle: 题\n---\n\n甲\n',
  )
})

test('a file with nothing but blank lines stays as it is', async () => {
  const { write } = await open('\n \n')
  expect(write(() => {})).toBe('\n \n')
})

test('a paragraph with nothing but a space comes back with an undo', async () => {
  const text = '甲\n\n&nbsp;\n\n乙\n'
  const { write, doc } = await open(text)
  const turnInto = (type: 'heading' | 'paragraph') => (tr: EditorState['tr']) =>
    tr.setBlockType(0, doc.content.size, schema.nodes[type])
  expect(write(turnInto('heading'), turnInto('paragraph'))).toBe(text)
})
