// @vitest-environment jsdom
import { globSync, readFileSync } from 'node:fs'
import { cleanup, fireEvent, screen } from '@testing-library/react'
import { redo, undo } from '@tiptap/pm/history'
import type { Fragment, Node } from '@tiptap/pm/model'
import {
  AllSelection,
  type Command,
  NodeSelection,
  Plugin,
  type Selection,
  TextSelection,
} from '@tiptap/pm/state'
import {
  addColumnAfter,
  addRowBefore,
  CellSelection,
  deleteColumn,
  deleteRow,
  isInTable,
  selectedRect,
} from '@tiptap/pm/tables'
import { createElement } from 'react'
import { toast } from 'sonner'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { root } from '../../../scripts/page-scripts.mjs'
import { renderScreen } from '../../testing-screen'
import { unfinishedPastes } from '../editing/unsaved-files'
import { MarkdownEditor } from './markdown-editor'
import { findPanelTarget } from './panel-target'
import { EditorPanel } from './panels'
import { schema } from './schema'
import './testing-layout'
import { checkFile, createRandom, EVERYTHING } from './testing-edit-checks'
import { describeFormats, Toolbar } from './toolbar'
import { headingLevels, toolbarGroups } from './toolbar-items'
import { describe, isBlank } from './write-markdown'

// Without a browser, many more edits can be tried than in random-edits.browser.test.ts, and in many more documents.

/** Set EDITS to a large number to look for rare losses, and SEED for other edits. */
const EDITS = Number(process.env.EDITS ?? 250)
const { random, choose, seed } = createRandom(Number(process.env.SEED ?? 1))

const files = globSync('{node_modules/**/*,main/skills/**/*,docs/*,*}.md', { cwd: root }).sort()

function readDocument() {
  if (!random(4)) return EVERYTHING
  // The editor names embedded pictures instead of showing their data.
  const text = readFileSync(`${root}/${choose(files)}`, 'utf8').replaceAll(';base64,', ';base64 ')
  const start = random(Math.max(1, text.length - 5000))
  const part = text.slice(start, start + 5000).replaceAll('\r\n', '\n')
  return random(5) ? part : part.replaceAll('\n', '\r\n')
}

vi.mock('./sections', () => ({ sections: new Plugin({}) }))

afterEach(cleanup)

let file = ''
const options = {
  readOnly: false,
  placeholder: '',
  onChange: (text: string) => void (file = text),
  onLink() {},
  onUpdate() {},
}
let editor = new MarkdownEditor(document.body, options)
let { view } = editor
const setText = (text: string) => editor.setText(text, new AbortController().signal, () => {})

function open(text: string) {
  editor.destroy()
  editor = new MarkdownEditor(document.body, options)
  view = editor.view
  return setText(text)
}

function selectSomething() {
  const { doc } = view.state
  const place = random(doc.content.size)
  const blocks: number[] = []
  const cells: number[] = []
  doc.descendants((node, place) => {
    if (NodeSelection.isSelectable(node)) blocks.push(place)
    if (/cell/.test(node.type.spec.tableRole)) cells.push(place)
  })
  const text = () => {
    const end = Math.min(doc.content.size, place + random(choose([1, 60, 500])))
    return TextSelection.between(doc.resolve(place), doc.resolve(end))
  }
  const table = () => {
    const cell = choose(cells)
    if (!cell) return text()
    const other = choose(cells.filter(other => doc.resolve(other).node(-1) === doc.resolve(cell).node(-1)))
    return CellSelection.create(doc, cell, other)
  }
  const kinds: (() => Selection)[] = [
    () => new AllSelection(doc),
    () => NodeSelection.create(doc, choose(blocks)),
    table,
    ...Array(8).fill(text),
  ]
  view.dispatch(view.state.tr.setSelection(choose(kinds)()))
}

const run = (command: Command) => command(view.state, view.dispatch, view)
const inTable = (command: Command) => () => isInTable(view.state) && run(command)
const press =
  (key: string, shiftKey = false) =>
  () =>
    view.someProp('handleKeyDown', handle => handle(view, new KeyboardEvent('keydown', { key, shiftKey })))

function type(text: string) {
  for (const letter of text) {
    const { from, to } = view.state.selection
    const insert = () => view.state.tr.insertText(letter)
    if (!view.someProp('handleTextInput', handle => handle(view, from, to, letter, insert)))
      view.dispatch(insert())
  }
}

function drop(pos = random(view.state.doc.content.size)) {
  const { selection } = view.state
  if (!(selection instanceof TextSelection)) return
  const dataTransfer = { getData: () => '', files: [] }
  const pointer = vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos, inside: -1, affinity: 1 })
  view.dragging = { slice: selection.content(), move: true }
  view.dom.dispatchEvent(Object.assign(new Event('drop', { bubbles: true }), { dataTransfer }))
  pointer.mockRestore()
}

const TYPED = [
  '字',
  ' ',
  '*',
  '- ',
  '# ',
  '**粗**',
  '> ',
  '|',
  '<b>',
  '$x$',
  '\\',
  '&lt;',
  '[a]',
  'www.a.cn',
  '1',
]
const PASTED = [
  '段落\n\n- 项目\n- **粗**项',
  '| 甲 |\n| - |\n| 乙 |',
  '```js\n字\n```\n\n<div>字</div>',
  '[a]: https://b.cn\n\n[甲][a]',
  '---\ntitle: 题\n---\n\n文',
]
const PASTED_HTML = [
  '<ul><li>项<ol><li>子</ul><p>段',
  '<table><tr><td rowspan=2>格<td><p>甲<p>乙<tr><td><img src="https://a.cn/x.png"></table>',
  '<p><b>　</b><blockquote>引</blockquote><pre><code class="language-js">a\nb</code></pre>',
]

const buttons = toolbarGroups.flat().filter(({ command }) => command !== undo && command !== redo)
/** The edits that keep all text, and those that may replace the selected text. */
const edits = {
  format: () => run(choose(buttons).command),
  heading: () => run(choose(headingLevels).command),
  indent: press('Tab'),
  outdent: press('Tab', true),
  addRow: inTable(addRowBefore),
  addColumn: inTable(addColumnAfter),
  drop: () => drop(),
}
const replacements = {
  type: () => type(view.state.selection instanceof CellSelection ? '字' : choose(TYPED)),
  split: press('Enter'),
  breakLine: press('Enter', true),
  deleteBefore: press('Backspace'),
  deleteAfter: press('Delete'),
  pasteText: () => view.pasteText(choose(PASTED)),
  pasteHtml: () => view.pasteHTML(choose(PASTED_HTML)),
}
const deletions = { deleteRow: inTable(deleteRow), deleteColumn: inTable(deleteColumn) }

function textOf(content: Node | Fragment) {
  let text = ''
  content.descendants(({ type, attrs, text: own }) => {
    text += own ?? (type.name === 'formula' ? attrs.source : '')
  })
  return text
}

/** Returns the letters that are shown, without the parts of sources that the editor turns into formats or signs. */
const lettersOf = (content: Node | Fragment) =>
  textOf(content).replace(/<\/?(br|b|i|s|em|strong|del)\s*\/?>|&\w+;|```\w+|\[x\]|[^\p{L}\p{N}]/gu, '')

function findLost(before: string, after: string) {
  const counts = new Map<string, number>()
  for (const letter of after) counts.set(letter, (counts.get(letter) ?? 0) + 1)
  return [...before].filter(letter => {
    const count = counts.get(letter) ?? 0
    counts.set(letter, count - 1)
    return count < 1
  })
}

const describeAll = () => view.state.doc.children.filter(node => !isBlank(node)).map(describe)

test('no edit loses a letter, and one undo brings back the exact file', async () => {
  // However slow the computer is, the letters of one edit are undone together.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  let history: string[] = []
  let opened = ''
  for (let count = 0; count < EDITS; count++) {
    if (count % 12 === 0) {
      while (run(undo));
      expect(file, history.join('\n')).toBe(opened)
      history = [`SEED=${seed()}`]
      opened = file = readDocument()
      await open(opened)
    }
    selectSomething()
    const { selection, doc } = view.state
    const before = file
    const shownBefore = describeAll()
    const kind = choose([edits, edits, edits, replacements, replacements, replacements, deletions])
    const name = choose(Object.keys(kind))
    history.push(`${name} on ${selection.toJSON().type} ${selection.from} to ${selection.to}`)
    const log = history.join('\n')
    // Pasted cells replace those of the table.
    const table = name.startsWith('paste') && isInTable(view.state) && selectedRect(view.state).table
    const replaced = lettersOf(selection.content().content) + (table ? lettersOf(table) : '')
    ;(kind as Record<string, () => void>)[name]()

    view.state.doc.check()
    const deleted = kind === replacements ? replaced : ''
    const lost = findLost(lettersOf(doc), textOf(view.state.doc) + deleted)
    // A key press without a selection deletes at most one letter.
    if (kind !== deletions) expect(lost.slice(name.startsWith('delete') ? 1 : 0), log).toEqual([])
    const isInSource = !!view.dom.querySelector('.is-open')
    await checkFile({ before, after: file, shownBefore, shown: describeAll(), isInSource }, log)

    if (file === before) continue
    const after = file
    run(undo)
    expect(file, log).toBe(before)
    if (random(2)) {
      run(redo)
      expect(file, log).toBe(after)
    }
  }
})

test('a change by somebody else leaves the caret in its place, and stays when earlier edits are undone', async () => {
  await open('甲\n\n乙\n')
  view.dispatch(view.state.tr.setSelection(TextSelection.atEnd(view.state.doc)))
  type('我')
  await setText('新\n\n乙我\n')
  type('写')
  expect(file).toBe('新\n\n乙我写\n')
  while (run(undo));
  expect(file).toBe('新\n\n乙\n')
})

test('an editor that fails to show a text does not empty the file', async () => {
  await open('')
  file = '甲\n'
  vi.spyOn(view, 'updateState').mockImplementationOnce(() => {
    throw new Error('refused')
  })
  await expect(setText(file)).rejects.toThrow('refused')
  editor.destroy()
  expect(file).toBe('甲\n')
})

test('a word that an input method is still writing stays when the document is left', async () => {
  await openMarked('甲‸')
  fireEvent.compositionStart(view.dom)
  type('你好')
  expect(file).toBe('甲')
  editor.destroy()
  expect(file).toBe('甲你好')
})

test('typing into a document that begins with a rule keeps the rule', async () => {
  await open('---\n\n台灯')
  view.dispatch(view.state.tr.insertText('新'))
  expect(file).toBe('---\n\n新台灯')
})

test('in the place of a deleted rule, the caret stands between the blocks around it', async () => {
  await open('|甲|\n|-|\n\n---')
  const { doc, tr } = view.state
  view.dispatch(tr.setSelection(NodeSelection.create(doc, doc.content.size - 1)))
  press('Backspace')()
  type('乙')
  expect(file).toBe('|甲|\n|-|\n\n乙\n')
})

test('a format covers the whole selection before it is taken off', async () => {
  await open('甲**乙**')
  view.dispatch(view.state.tr.setSelection(new AllSelection(view.state.doc)))
  const { command } = buttons.find(({ name }) => name === 'bold')!
  run(command)
  expect(file).toBe('**甲乙**')
  run(command)
  expect(file).toBe('甲乙')
})

test('a pasted heading is not bold in addition', async () => {
  await open('')
  view.pasteHTML('<h1 style="font-weight:700"><b>大</b><span style="font-weight:700">标题</span></h1>')
  expect(file).toBe('# 大标题\n')
})

const wordItem = (level: number, marker: string, text: string) =>
  `<p style="mso-list:l0 level${level} lfo1"><span>${marker}<span>&nbsp;&nbsp; </span></span>${text}</p>`
test.each([
  [
    wordItem(1, 'l', '甲') + wordItem(2, '1.', '乙') + wordItem(2, '2.', '丙') + wordItem(1, 'l', '丁'),
    '- 甲\n  1. 乙\n  2. 丙\n- 丁',
  ],
  [`${wordItem(1, '1.', '甲')}<p>乙</p>${wordItem(1, '2.', '丙')}`, '1. 甲\n\n乙\n\n2. 丙'],
  ['<table><caption>报价</caption><tr><th>甲</th><th>乙</th></tr></table>', '报价\n\n| 甲 | 乙 |\n| - | - |'],
  ['<p>10<sup>6</sup> m<sup><i>2</i></sup> CO<sub>2</sub><sup>[1]</sup></p>', '10⁶ m² CO₂[1]'],
  [
    '<p>设<span class="katex"><math><mi>x</mi><annotation>x^2</annotation></math><span>x2</span></span>为',
    '设$x^2$为',
  ],
  [
    '<ul><li></li></ul><pre><code class="language-js">甲</code><code>乙</code></pre><pre><div>丙</div><div><br></div><div>丁</div></pre>',
    '```js\n甲\n乙\n```\n\n```\n丙\n\n丁\n```',
  ],
])('from other programs, %s is pasted as %j', async (html, markdown) => {
  await open('')
  view.pasteHTML(html)
  expect(file.trimEnd()).toBe(markdown)
})

/** Opens a text whose marks ‹ and › stand for the selection, or ‸ for the caret. */
async function openMarked(text: string) {
  await open(text)
  const places: number[] = []
  for (const mark of ['‹', '›', '‸']) {
    view.state.doc.descendants((node, place) => {
      const index = node.text?.indexOf(mark) ?? -1
      if (index < 0) return
      places.push(place + index)
      view.dispatch(view.state.tr.delete(place + index, place + index + 1))
    })
  }
  const [from, to = from] = places
  const { doc, tr } = view.state
  const isObject = to > from && doc.nodeAt(from)?.isAtom && !doc.nodeAt(from)!.isText
  const selection = isObject ? NodeSelection.create(doc, from) : TextSelection.create(doc, from, to)
  view.dispatch(tr.setSelection(selection))
}

/** Returns the file with the same marks around the selection. */
function readMarked() {
  const { from, to, empty } = view.state.selection
  const mark = (sign: string, place: number) => view.dispatch(view.state.tr.insert(place, schema.text(sign)))
  if (!empty) mark('›', to)
  mark(empty ? '‸' : '‹', from)
  return file
}

/** Types letters, with Enter at each line end, or presses a key such as "Ctrl+Alt+1". */
function enter(keys: string) {
  const [, modifiers, key] = /^((?:Ctrl\+|Alt\+|Shift\+|Held\+)*)([A-Z]\w+|(?<=\+).)$/.exec(keys) ?? []
  if (!key) for (const letter of keys) letter === '\n' ? press('Enter')() : type(letter)
  const init = {
    key,
    ctrlKey: /Ctrl/.test(modifiers),
    altKey: /Alt/.test(modifiers),
    shiftKey: /Shift/.test(modifiers),
    repeat: /Held/.test(modifiers),
  }
  view.someProp('handleKeyDown', handle => handle(view, new KeyboardEvent('keydown', init)))
}

test.each([
  ['‸', '# 题\n文', '# 题\n\n文‸'],
  ['‸', '- 甲\n乙\n\n丙', '- 甲\n- 乙\n\n丙‸'],
  ['‸', '3. 甲\n乙', '3. 甲\n4. 乙‸'],
  ['‸', '- [ ] 甲\n乙', '- [ ] 甲\n- [ ] 乙‸'],
  ['‸', '- [x] 甲\n乙', '- [x] 甲\n- [ ] 乙‸'],
  ['‸', '> 甲\n乙\n\n丙', '> 甲\n>\n> 乙\n\n丙‸'],
  ['‸', '```js\na\n\n\nb', '```js\na\n```\n\nb‸'],
  ['‸', '~~~\na', '```\na‸\n```'],
  ['‸', '---\n甲', '---\n\n甲‸'],
  ['‸', '|甲|乙|\n1', '| 甲 | 乙 |\n| - | - |\n| 1‸ | |'],
  ['‸', '$$\nx', '$$\nx‸\n$$'],
  ['‸', '[官网](www.a.cn)', '[官网](https://www.a.cn)‸'],
  ['‸', '[附件](a.md)', '[附件](a.md)‸'],
  ['‸', '#标签 *前100名 _a_b.png $5~10', '#标签 *前100名 _a_b.png $5~10‸'],
  ['‸![图](b.png)', 'https://a.cn/a_b', '<https://a.cn/a_b>‸![图](b.png)'],
  ['‸![图](b.png)', 'www.a.cn/a_b', '[www.a.cn/a_b](http://www.a.cn/a_b)‸![图](b.png)'],
  ['甲‹乙›丙', 'Ctrl+b', '甲‹**乙**›丙'],
  ['甲‹乙›丙', 'Ctrl+i', '甲‹*乙*›丙'],
  ['甲‹乙›丙', 'Ctrl+d', '甲‹~~乙~~›丙'],
  ['甲‹乙›丙', 'Ctrl+g', '甲‹`乙`›丙'],
  ['甲‹乙›丙', 'Ctrl+u', '甲\n\n```\n‹乙›\n```\n\n丙'],
  ['甲‸', 'Ctrl+Alt+2', '## 甲‸'],
  ['## 甲‸', 'Ctrl+Alt+2', '甲‸'],
  ['## 甲‸', 'Ctrl+Alt+6', '###### 甲‸'],
  ['甲\n\n‹乙\n\n丙›\n\n丁', 'Ctrl+l', '甲\n\n- ‹乙\n- 丙›\n\n丁'],
  ['甲\n\n‹乙\n\n丙›\n\n丁', 'Ctrl+;', '甲\n\n> ‹乙\n>\n> 丙›\n\n丁'],
  [
    '见‸[官网](https://a.cn "首页")、**粗**和![图](b.png)',
    'Ctrl+u',
    '```\n见‸[官网](https://a.cn "首页")、粗和![图](b.png)\n```',
  ],
  ['甲\n\n‹乙\n\n丙›\n\n丁', 'Ctrl+u', '甲\n\n```\n‹乙\n丙›\n```\n\n丁'],
  ['- 甲\n- 乙‸\n- 丙', 'Ctrl+l', '- 甲\n\n乙‸\n\n- 丙'],
  ['- 甲\n- 乙‸\n- 丙', 'Ctrl+o', '1. 甲\n2. 乙‸\n3. 丙'],
  ['- 甲\n- 乙‸\n- 丙', 'Ctrl+j', '- [ ] 甲\n- [ ] 乙‸\n- [ ] 丙'],
  ['- [x] 甲‸', 'Ctrl+j', '甲‸'],
  ['- ‹甲\n- 乙›', 'Ctrl+;', '> - ‹甲\n> - 乙›'],
  ['> 甲‸\n>\n> 乙', 'Ctrl+;', '甲‸\n\n乙'],
  ['甲‸\n\n乙', 'Ctrl+Shift+h', '甲\n\n---\n\n‸乙'],
  ['```\n甲\n乙‸\n```', 'Ctrl+u', '甲\n\n乙‸'],
  ['# ‸甲', 'Backspace', '‸甲'],
  ['- 甲\n- ‸乙', 'Backspace', '- 甲\n\n‸乙'],
  ['- 甲\n- ‸\n  - 乙', 'Backspace', '- 甲‸\n  - 乙'],
  ['1. 甲\n\n‸乙\n\n1. 丙', 'Backspace', '1. 甲‸乙\n2. 丙'],
  ['甲\n\n> ‸乙', 'Backspace', '甲\n\n‸乙'],
  ['- 甲\n\n> ‸乙', 'Backspace', '- 甲\n\n‸乙'],
  ['甲\n\n‸乙', 'Backspace', '甲‸乙'],
  ['```\na\n```\n\n‸乙', 'Backspace', '```\na\n```\n\n‸乙'],
  ['甲‸\n\n```\na\n```', 'Delete', '甲‸\n\n```\na\n```'],
  ['甲‸\n\n|乙|\n|-|\n|1|', 'Delete', '甲‸\n\n|乙|\n|-|\n|1|'],
  ['|甲|\n|-|\n|1|\n\n‸乙', 'Backspace', '|甲|\n|-|\n|1|\n\n‸乙'],
  ['|甲|\n|-|\n|1|\n\n‸乙', 'Ctrl+Backspace', '|甲|\n|-|\n|1|\n\n‸乙'],
  ['|甲|\n|-|\n|1|\n\n# ‸乙', 'Backspace', '|甲|\n|-|\n|1|\n\n‸乙'],
  ['|甲|\n|-|\n|1|\n\n# ‸乙', 'Held+Backspace', '|甲|\n|-|\n|1|\n\n# ‸乙'],
  ['|甲|\n|-|\n|1|\n\n‸\n\n乙', 'Backspace', '|甲|\n|-|\n|1|\n\n‸乙'],
  ['|甲|\n|-|\n|1|\n\n‸', 'Backspace', '|甲|\n|-|\n|1|\n\n‸'],
  ['甲\n\n‸\n\n|乙|\n|-|\n|1|', 'Delete', '甲‸\n\n|乙|\n|-|\n|1|'],
  ['|甲|\n|-|\n\n‸\n\n|乙|\n|-|', 'Backspace', '|甲|\n|-|\n\n‸\n\n|乙|\n|-|'],
  ['*   甲\n*   乙‸\n\n丙', 'Delete', '*   甲\n*   乙‸\n*   丙'],
  ['*   甲\n*   乙‸\n*   丙', 'Delete', '*   甲\n*   乙‸\n\n    丙'],
  ['甲$x$‸', 'Backspace', '甲‹$x$›'],
  ['甲‸$x$', 'Delete', '甲‹$x$›'],
  ['- 甲\n- 乙‸', 'Tab', '- 甲\n  - 乙‸'],
  ['- 甲\n  - 乙‸', 'Shift+Tab', '- 甲\n- 乙‸'],
  ['|甲‸|乙|\n|-|-|\n|1|2|', 'Tab', '| 甲 | ‹乙› |\n|-|-|\n|1|2|'],
  ['|甲|乙|\n|-|-|\n|1|2‸|', 'Tab', '|甲|乙|\n|-|-|\n| 1 | 2 |\n| ‸ | |'],
  ['|甲|乙|\n|-|-|\n|1‸|2|', 'Shift+Tab', '| 甲 | ‹乙› |\n|-|-|\n| 1 | 2 |'],
  ['|甲|乙|\n|-|-|\n|1‸|2|', 'Enter', '|甲|乙|\n|-|-|\n| 1<br>‸ | 2 |'],
  // Only the browser moves the caret into the next cell.
  ['|甲|乙|\n|-|-|\n|1‸|2|', 'ArrowRight', '|甲|乙|\n|-|-|\n|1‸|2|'],
  ['|甲|乙|\n|-|-|\n|‹1›|2|', 'Enter', '|甲|乙|\n|-|-|\n| 1‸ | 2 |'],
  ['|甲|乙‸|\n|-|-|\n|1|2|', 'ArrowDown', '| 甲 | 乙 |\n|-|-|\n| 1 | ‸2 |'],
  ['|甲|乙|\n|-|-|\n|1‸|2|', 'ArrowUp', '| 甲‸ | 乙 |\n|-|-|\n| 1 | 2 |'],
  ['|甲|乙|\n|-|-|\n|1‸|2|\n\n丙', 'ArrowDown', '|甲|乙|\n|-|-|\n| 1 | 2 |\n\n‸丙'],
  ['```\n‹a\nb›\n```', 'Tab', '```\n  ‹a\n  b›\n```'],
  ['```\na‸\n```\n', 'Ctrl+Enter', '```\na\n```\n\n‸\n'],
  ['甲‸乙', 'Shift+Enter', '甲  \n‸乙'],
  ['甲‹乙  \n›丙', 'Ctrl+b', '甲‹**乙**  \n›丙'],
])('%j with %j becomes %j', async (text, keys, result) => {
  await openMarked(text)
  enter(keys)
  expect(readMarked()).toBe(result)
})

const TABLE = '|甲|乙|\n|-|-|\n|1‸|2|'
test.each([
  [TABLE, '居左', '|甲|乙|\n| :- | - |\n| 1 | 2 |'],
  [TABLE, '居中', '|甲|乙|\n| :-: | - |\n| 1 | 2 |'],
  [TABLE, '居右', '|甲|乙|\n| -: | - |\n| 1 | 2 |'],
  [TABLE, '在上方插入一行', '|甲|乙|\n|-|-|\n| | |\n| 1 | 2 |'],
  [TABLE, '在下方插入一行', '|甲|乙|\n|-|-|\n| 1 | 2 |\n| | |'],
  [TABLE, '在左边插入一列', '| | 甲 | 乙 |\n| - | - | - |\n| | 1 | 2 |'],
  [TABLE, '在右边插入一列', '| 甲 | | 乙 |\n| - | - | - |\n| 1 | | 2 |'],
  [TABLE, '删除行', '|甲|乙|\n|-|-|'],
  [TABLE, '删除列', '| 乙 |\n| - |\n| 2 |'],
  [TABLE, '删除表格', ''],
  ['|甲‸|\n|-:|', '在上方插入一行', '| |\n| -: |\n| 甲 |'],
  ['|甲‸|\n|-|', '删除行', ''],
  ['|甲‸|\n|-|\n|1|', '删除列', ''],
  ['见[官网‸](https://a.cn)。', '取消链接', '见官网。'],
  ['见[官网‸](https://a.cn)。', '链接地址=https://b.cn', '见[官网](https://b.cn)。'],
  ['见[官网‸](https://a.cn)。', '链接地址=www.b.cn/a', '见[官网](https://www.b.cn/a)。'],
  ['见[官网‸](https://a.cn)。', '链接地址=b.com', '见[官网](https://b.com)。'],
  ['见[官网‸](https://a.cn)。', '链接地址=价目/b.com.md', '见[官网](价目/b.com.md)。'],
  ['见[官网‸](https://a.cn)。', '提示文本=首页', '见[官网](https://a.cn "首页")。'],
  ['见[官网‸](https://a.cn)。', '链接地址=', '见[官网](https://a.cn)。'],
  ['见[https://a.cn‸](https://a.cn)。', '链接地址=https://b.cn', '见<https://b.cn>。'],
  ['‹![图](a.png)›', '图片地址=b.png', '![图](b.png)'],
  ['‹![图](a.png)›', '替代文本=', '![](a.png)'],
  ['‹$x$›', '公式=y', '$y$'],
  ['```js\na‸\n```', '语言=ts', '```ts\na\n```'],
  ['```js\na‸\n```', '语言=', '```\na\n```'],
])('in %j, the panel with "%s" leaves %j', async (text, action, result) => {
  await openMarked(text)
  const target = findPanelTarget(view.state)!
  const props = { view, target, isNew: false, onChange() {}, onClose() {} }
  renderScreen(createElement(EditorPanel, props))
  const [label, value] = action.split('=')
  if (value === undefined) fireEvent.click(screen.getByRole('button', { name: label }))
  else fireEvent.change(screen.getByRole('textbox', { name: label }), { target: { value } })
  expect(file).toBe(result)
})

test.each([
  ['甲‹$x$›', '公式', '甲$x$‸'],
  ['‹![图](a.png)›乙', '替代文本', '![图](a.png)‸乙'],
])('in %j, Enter in the field "%s" puts the caret where %j shows it', async (text, label, result) => {
  await openMarked(text)
  const target = findPanelTarget(view.state)!
  renderScreen(createElement(EditorPanel, { view, target, isNew: false, onChange() {}, onClose() {} }))
  fireEvent.keyDown(screen.getByRole('textbox', { name: label }), { key: 'Enter' })
  expect(readMarked()).toBe(result)
})

test('selected text and plain paragraphs have no panel', async () => {
  for (const text of ['见[‹官网›](a)', '‹甲›', '甲‸']) {
    await openMarked(text)
    expect(findPanelTarget(view.state)).toBeUndefined()
  }
})

test.each([
  ['甲‸', ''],
  ['**甲‸**', '粗体'],
  ['## ~~*甲‸*~~', '标题,斜体,删除线'],
  ['- 甲‸', '无序列表'],
  ['1. 甲‸', '有序列表'],
  ['- [ ] `甲‸`', '任务列表,行内代码'],
  ['> [甲‸乙](a)', '引用,链接'],
  ['```\n甲‸\n```', '代码块'],
])('in %j, the pressed buttons are: %s', async (text, pressed) => {
  await openMarked(text)
  const buttons = (selector: string) =>
    [...document.querySelectorAll(`button${selector}`)].map(button => button.ariaLabel).join()
  renderScreen(createElement(Toolbar, { formats: describeFormats(view.state), run() {} }))
  expect([buttons('[aria-pressed=true]'), buttons(':disabled')]).toEqual([pressed, '重做'])
})

test.each([
  ['甲‸乙', '丙 ', '甲丙‸乙'],
  ['甲‸乙', '**丙**', '甲**丙**‸乙'],
  ['甲‸乙', '丙\n\n丁', '甲丙\n\n丁‸乙'],
  ['‸', '    甲\n\n    “乙”', '甲\n\n“乙”‸'],
  ['‸', '丙\n\n    let a', '丙\n\n```\nlet a\n```\n\n‸'],
  ['甲‸乙', '- 丙\n- 丁', '甲\n\n- 丙\n- 丁\n\n‸乙'],
  ['甲‸\n\n乙', '- 丙\n- 丁', '甲\n\n- 丙\n- 丁‸\n\n乙'],
  ['甲‸\n\n- 乙', '|丙|\n|-|', '甲\n\n| 丙 |\n| - |\n\n‸\n\n- 乙'],
  ['- 甲\n- ‸', '- 丙\n- 丁', '- 甲\n- 丙\n- 丁‸'],
  ['|甲‸|\n|-|', '丙\n\n丁', '| 甲丙<br>丁‸ |\n|-|'],
  ['|甲‸|\n|-|', '丙\t"丁\n""戊"""\n\t己\n', '| 丙 | 丁<br>"戊" |\n| - | - |\n| | 己‸ |'],
  ['|甲|乙|\n|-:|-|\n|1|2‸|', '|丙|\n|-|\n|丁|', '|甲|乙|\n|-:|-|\n| 1 | 丙 |\n| | 丁‸ |'],
  ['```\n甲‸\n```', '# 丙\n\n丁', '```\n甲# 丙\n\n丁‸\n```'],
  ['‸', '---\ntitle: 题\n---\n\n文', '---\ntitle: 题\n---\n\n文‸'],
  ['甲‸', '---\ntitle: 题\n---\n\n文', '甲\n\n```yaml\ntitle: 题\n```\n\n文‸'],
  ['甲‹乙\n\n丙›丁', '新', '甲新‸丁'],
])('into %j, pasting %j gives %j', async (text, pasted, result) => {
  await openMarked(text)
  const clipboardData = { getData: (type: string) => (type === 'text/plain' ? pasted : ''), files: [] }
  view.dom.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  expect(readMarked()).toBe(result)
})

test.each([
  ['甲‹**乙**›丙', '**乙**'],
  ['‹甲**乙**\n\n丙›', '甲**乙**\n\n丙'],
  ['- ‹甲\n- 乙›', '- 甲\n- 乙'],
  ['```\n甲‹乙\n丙›\n```', '乙\n丙'],
  ['## ‹甲›', '## 甲'],
  ['|甲|乙|\n|-|-|\n|‹1›|2|', '1'],
])('of %j, %j is copied', async (text, copied) => {
  await openMarked(text)
  expect(view.serializeForClipboard(view.state.selection.content()).text).toBe(copied)
})

test.each([
  ['one cell', '<td>丙', [0, 1], '| 丙 | 丙 |'],
  ['two cells in one', '<td>丙<td>丁', [0, 0], '| 丙 | 丁 |'],
  ['two rows beyond the last', '<td>丙<tr><td>丁', [1, 1], '| 1 | 丙 |\n| | 丁 |'],
])('from a spreadsheet, %s is pasted into selected cells', async (_, html, [first, last], rows) => {
  await open('|甲|乙|\n|-|-|\n|1|2|')
  const cells = view.dom.querySelectorAll('td')
  const [from, to] = [first, last].map(index => view.posAtDOM(cells[index], 0) - 1)
  view.dispatch(view.state.tr.setSelection(CellSelection.create(view.state.doc, from, to)))
  view.pasteHTML(`<table><colgroup><col></colgroup><tr>${html}</table>`)
  expect(file).toBe(`|甲|乙|\n|-|-|\n${rows}`)
  run(undo)
  expect(file).toBe('|甲|乙|\n|-|-|\n|1|2|')
})

test('a copied document is pasted as the same document', async () => {
  // A pasted link names its target by itself, since the definition may be missing there.
  await open(EVERYTHING.replace('[引用][a]', '引用'))
  const copied = describeAll()
  const { dom } = view.serializeForClipboard(new AllSelection(view.state.doc).content())
  await open('')
  view.pasteHTML(dom.innerHTML)
  expect(describeAll()).toEqual(copied)
})

test('cutting from text into a table copies both parts and leaves the rest where it was', async () => {
  await openMarked('甲‹乙\n\n|丙|丁|\n|-|-|\n|戊›己|庚|')
  const setData = vi.fn()
  const clipboardData = { clearData() {}, setData }
  view.dom.dispatchEvent(Object.assign(new Event('cut', { cancelable: true }), { clipboardData }))
  expect(readMarked()).toBe('甲‸\n\n| 己 | 庚 |\n| - | - |')
  expect(setData).toHaveBeenCalledWith('text/plain', expect.stringMatching(/^乙\s+\| 丙 \| 丁 \|[\s\S]*戊/))
})

test.each([
  ['甲‹乙\n\n|丙|\n|-|\n|丁›戊|', '头乙\n\n| 丙 |\n| - |\n| 丁 |\n\n部\n\n甲\n\n| 戊 |\n| - |'],
  ['甲‹乙\n\n```\n丙›丁\n```', '头乙\n\n```\n丙\n```\n\n部\n\n甲\n\n```\n丁\n```'],
  ['```\n甲‹乙\n```\n\n丙›丁', '头乙\n\n丙部\n\n```\n甲\n```\n\n丁'],
])(
  'dragging the selection of %j moves nothing else, and nothing at all within itself',
  async (text, result) => {
    await openMarked(`头部\n\n${text}`)
    const before = file
    drop(view.state.selection.from + 1)
    expect(file).toBe(before)
    drop(2)
    expect(file).toBe(result)
  },
)

test.each([
  ['<img width=9 src="file:///C:/Temp/clip_image001.png">', '![a.png](data:image/png;base64,YQ==)'],
  ['<table><tr><td>甲</td></tr></table>', '| 甲 |\n| - |'],
])('of %s with a picture of it, the form that can be shown is pasted', async (html, result) => {
  await open('')
  const files = [new File(['a'], 'a.png', { type: 'image/png' })]
  const clipboardData = { getData: (type: string) => (type === 'text/html' ? html : ''), files }
  view.dom.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  await expect.poll(() => file.trim()).toBe(result.trim())
})

test.each([
  [
    'with the text',
    '{\\pict\\pngblip\\bliptag-12{\\*\\blipuid 0f}\n61\n62}',
    '甲![](data:image/png;base64,YWI=)乙',
    [],
  ],
  [
    'not at all if their content is missing',
    '{\\pict\\emfblip 6162}',
    '甲乙',
    [{ title: '1 张图片没有粘贴' }],
  ],
])('pictures among text from an office program are pasted %s', async (_, rtf, result, warnings) => {
  await open('')
  const html = '<p>甲<img src="file:///C:/Temp/clip_image001.png">乙</p>'
  const contents: Record<string, string> = { 'text/html': html, 'text/rtf': rtf }
  const clipboardData = { getData: (type: string) => contents[type] ?? '', files: [] }
  view.dom.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  expect(file.trim()).toBe(result)
  expect(toast.getToasts()).toMatchObject(warnings)
  toast.dismiss()
})

test('a pasted picture that cannot be read stays as it is', async () => {
  await open('')
  const html = '<img src="data:image/png;base64,a">'
  const clipboardData = { getData: (type: string) => (type === 'text/html' ? html : ''), files: [] }
  view.dom.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  await Promise.all(unfinishedPastes.getState())
  expect(file.trim()).toBe('![](data:image/png;base64,a)')
})

const OTHER = '\n\n丁[a]'
test.each([
  ['a new one', `甲‸${OTHER}`, '乙\n\n[a]: b\n\n丙', `甲乙\n\n[a]: b\n\n丙${OTHER}`, ['b']],
  [
    'a pasted one of the same name',
    `[a]: b\n\n甲‸${OTHER}`,
    '[乙][a]\n\n[a]: c\n\n丙',
    `[a]: b\n\n甲[乙](c)\n\n[a]: c\n\n丙${OTHER}`,
    ['c', 'b'],
  ],
  [
    'one that is now below another',
    `甲‸${OTHER}\n\n[a]: b`,
    '乙\n\n[a]: c\n\n丙',
    `甲乙\n\n[a]: c\n\n丙\n\n丁[a](b)\n\n[a]: b`,
    ['b'],
  ],
])('links follow their definitions: %s', async (_, text, pasted, result, targets) => {
  await openMarked(text)
  view.pasteText(pasted)
  const links = [...view.dom.querySelectorAll('a')]
  expect([file, links.map(link => link.getAttribute('href'))]).toEqual([result, targets])
})

test('a link follows its definition while that is written anew, and keeps the last address without it', async () => {
  const hrefs = () => [...view.dom.querySelectorAll('a')].map(link => link.getAttribute('href'))
  const select = (from: number, to = from) =>
    view.dispatch(view.state.tr.setSelection(TextSelection.create(view.state.doc, from, to)))
  await open('__甲__[乙][a]\n\n[a]: https://a.cn')
  select(10, 22)
  press('Backspace')()
  type('c.cn')
  select(1)
  expect([file, hrefs()]).toEqual(['__甲__[乙][a]\n\n[a]: c.cn', ['c.cn']])
  select(5, 14)
  press('Backspace')()
  select(1)
  expect(file).toBe('__甲__[乙](c.cn)\n')
  while (run(undo));
  expect([file, hrefs()]).toEqual(['__甲__[乙][a]\n\n[a]: https://a.cn', ['https://a.cn']])
})

test('front matter goes with its text, and keeps the properties below a deleted first line', async () => {
  const select = (from: number, to = from) =>
    view.dispatch(view.state.tr.setSelection(TextSelection.create(view.state.doc, from, to)))
  const text = '---\ntitle: 题\ntags: 甲\n---\n\n文\n'
  await open(text)
  const { nodeSize } = view.state.doc.firstChild!
  for (const [end, rest] of [
    ['title: 题'.length + 1, '---\ntags: 甲\n---\n\n文\n'],
    [nodeSize - 1, '文\n'],
  ] as const) {
    select(1, end)
    press('Backspace')()
    expect(file).toBe(rest)
    select(view.state.doc.content.size - 1)
    expect(file).toBe(rest)
    run(undo)
    expect(file).toBe(text)
  }
})

test('a click ticks a task off, and opens web links only', async () => {
  await open('- [ ] 甲\n- [x] 乙\n')
  for (const box of view.dom.querySelectorAll('input')) fireEvent.click(box)
  expect(file).toBe('- [x] 甲\n- [ ] 乙\n')

  const opened: unknown[] = []
  vi.spyOn(window, 'open').mockImplementation(url => {
    opened.push(url)
    return null
  })
  await open('[甲](https://a.cn)[乙](javascript:alert)[丙](b.md) www.c.cn\n')
  for (const link of view.dom.querySelectorAll('a')) fireEvent.click(link)
  expect(opened).toEqual(['https://a.cn', 'http://www.c.cn'])
})

test('the preview of HTML keeps its harmless links and pictures, and nothing that runs', async () => {
  const addresses = [
    'https://a.cn',
    'mailto:a@b.cn',
    'b.md',
    'javascript:alert(1)',
    'JavaScript:x',
    'data:text/html,x',
  ]
  const links = addresses.map(address => `<a href="${address}" onclick="x()">链</a>`)
  await open(`<div>${links.join('')}<img src="a.png" onerror="x()"><script>x()</script></div>\n`)
  const preview = view.dom.querySelector('.source-preview')!
  expect([...preview.querySelectorAll('a')].map(link => link.getAttribute('href'))).toEqual([
    'https://a.cn',
    'mailto:a@b.cn',
    'b.md',
    null,
    null,
    null,
  ])
  expect(preview.querySelector('img')).not.toBeNull()
  expect(preview.querySelectorAll('script, [onclick], [onerror]')).toHaveLength(0)
})

test('pasted pictures go where they were pasted, even if the user types or closes the document meanwhile', async () => {
  await openMarked('甲‸乙')
  // A picture of an earlier test may still be on its way.
  await expect.poll(() => unfinishedPastes.getState().size).toBe(0)
  const pictures = ['a', 'b'].map(name => new File([name], `${name}.png`, { type: 'image/png' }))
  const paste = (target: typeof view, files: File[]) => {
    const clipboardData = { getData: () => '', files }
    target.dom.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  }
  paste(view, [...pictures, new File([''], 'c.txt', { type: 'text/plain' })])
  expect(unfinishedPastes.getState().size).toBe(1)
  view.dispatch(view.state.tr.insertText('新', 1))
  const [a, b] = ['![a.png](data:image/png;base64,YQ==)', '![b.png](data:image/png;base64,Yg==)']
  await expect.poll(() => file).toBe(`新甲${a}${b}乙`)
  await expect.poll(() => unfinishedPastes.getState().size).toBe(0)

  const { view: closed } = new MarkdownEditor(document.body, options)
  paste(closed, pictures)
  closed.destroy()
  await expect.poll(() => toast.getToasts()).toMatchObject([{ title: '图片没有插入' }])
})
