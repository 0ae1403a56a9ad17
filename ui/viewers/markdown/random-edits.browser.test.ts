import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { CDPSession, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { root } from '../../../scripts/page-scripts.mjs'
import { checkFile, createRandom, EVERYTHING } from './testing-edit-checks'
import type { EditorPage } from './testing-editor'
import { openEditorPage } from './testing-editor-page'

declare global {
  var editorPage: EditorPage
}

/** Without SEED, the edits are always the same. Set it to another number, and EDITS to a large one, to look for rare losses. */
const EDITS = Number(process.env.EDITS ?? 60)
const { random, choose, seed } = createRandom(Number(process.env.SEED ?? 1))

const PARAGRAPHS = Array.from({ length: 120 }, (_, index) => `第 ${index} 段`).join('\n\n')

/** Documents of other authors, from their first table on. */
const withTables = globSync('node_modules/**/*.md', { cwd: root })
  .sort()
  .flatMap(file => {
    const text = readFileSync(join(root, file), 'utf8')
    const start = /^\|.*\n\|? *:?-+:? *\|[ :|-]*$/m.exec(text)?.index
    return start === undefined ? [] : text.slice(start, start + 4000)
  })

const documents = [
  EVERYTHING,
  `${EVERYTHING}\n${PARAGRAPHS}`,
  EVERYTHING.replaceAll('\n', '\r\n'),
  ...['README.zh-CN.md', 'README.md', 'main/skills/product-guide/SKILL.md'].map(file =>
    readFileSync(join(root, file), 'utf8').slice(0, 6000),
  ),
]

let page: Page
let protocol: CDPSession
let stop: () => Promise<void>
beforeAll(async () => {
  ;({ page, stop } = await openEditorPage())
  protocol = await page.createCDPSession()
  // A click on a link would put the page into the background.
  await page.evaluate(() => void (window.open = () => null))
})
afterAll(() => stop())

/** Counts the letters of a text, without those of Markdown's own signs, the numbers of lists and the names of languages. */
function countLetters(text: string) {
  const counts = new Map<string, number>()
  for (const letter of text.replace(
    /<\/?(br|b|i|s|em|strong|del) *\/?>|^[\s>*+#-]*\d+[.)](?=\s|$)|\[x\]|^[\s>]*```\w+|[^\p{L}\p{N}]/gmu,
    '',
  ))
    counts.set(letter, (counts.get(letter) ?? 0) + 1)
  return counts
}

/** Returns the texts in the descriptions of blocks. */
const textOf = (shown: string[]) =>
  shown
    .flatMap(block => block.match(/(?<="value":)"(?:[^"\\]|\\.)*"/g) ?? [])
    .map(value => JSON.parse(value))
    .join('\n')

function findLost(before: string, after: string, deleted: string) {
  const [left, allowed] = [after, deleted].map(countLetters)
  return [...countLetters(before)]
    .filter(([letter, count]) => count > (left.get(letter) ?? 0) + (allowed.get(letter) ?? 0))
    .map(([letter]) => letter)
}

async function open(text: string) {
  await page.evaluate(text => editorPage.open(text), text)
  await page.waitForFunction(() => !document.querySelector('.markdown-editor[inert]'))
}

const read = () => page.evaluate(() => editorPage.text)

/** Returns the number of columns of every table. */
const readWidths = () =>
  page.$$eval('.ProseMirror tr:first-child', rows => rows.map(row => row.childElementCount))

/** Returns the text of the table that the caret is in. */
const readTable = () =>
  page.evaluate(() => getSelection()!.focusNode?.parentElement?.closest('table')?.textContent ?? '')

/** Selects a random piece of text, or puts the caret somewhere. Returns the selected text. */
const select = (start: number, length: number) =>
  page.evaluate(
    (start, length) => {
      const surface = document.querySelector<HTMLElement>('.ProseMirror')!
      surface.focus()
      const texts: Text[] = []
      const walker = document.createTreeWalker(surface, NodeFilter.SHOW_TEXT)
      while (walker.nextNode())
        if (!walker.currentNode.parentElement!.closest('[contenteditable=false]'))
          texts.push(walker.currentNode as Text)
      if (!texts.length) return
      const first = Math.floor(start * texts.length)
      const last = Math.min(texts.length - 1, first + Math.floor(length / 10))
      const from = Math.floor(start * 7919) % (texts[first].length + 1)
      const to =
        first === last ? Math.min(texts[last].length, from + length) : length % (texts[last].length + 1)
      getSelection()!.setBaseAndExtent(texts[first], from, texts[last], to)
      return new Promise<void>(done => setTimeout(done, 30))
    },
    start,
    length,
  )

const MOVES = [
  'ArrowLeft',
  'ArrowRight',
  'ArrowUp',
  'ArrowDown',
  'Home',
  'End',
  'PageUp',
  'PageDown',
] as const
const MODIFIERS = [[], [], [], ['Shift'], ['Shift'], ['Control'], ['Control', 'Shift']] as const

async function pressMoves() {
  const moves = Array.from({ length: random(6) }, () => [...choose(MODIFIERS), choose(MOVES)])
  for (const keys of moves) await press(...keys)
  await delay(30)
  return moves.map(keys => keys.join('+')).join(' ')
}

/** Clicks somewhere, or selects from there to another place. Returns what was done. */
async function pointSomewhere() {
  const [from, to] = [0, 1].map(() => ({ x: 130 + random(640), y: 60 + random(700) }))
  const clickCount = choose([0, 1, 1, 2, 3])
  if (clickCount) await page.mouse.click(from.x, from.y, { clickCount })
  else {
    await page.mouse.click(from.x, from.y)
    await page.keyboard.down('Shift')
    await page.mouse.click(to.x, to.y)
    await page.keyboard.up('Shift')
  }
  return JSON.stringify({ from, to, clickCount })
}

async function press(...keys: Parameters<Page['keyboard']['press']>[0][]) {
  for (const key of keys.slice(0, -1)) await page.keyboard.down(key)
  await page.keyboard.press(keys.at(-1)!)
  for (const key of keys.slice(0, -1).reverse()) await page.keyboard.up(key)
}

/** Returns what copying the selection would put on the clipboard. */
const copy = () =>
  page.evaluate(() => {
    const clipboardData = new DataTransfer()
    const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true })
    document.querySelector('.ProseMirror')!.dispatchEvent(event)
    return clipboardData.getData('text/plain')
  })

const paste = (type: string, content: string) =>
  page.evaluate(
    (type, content) => {
      const clipboardData = new DataTransfer()
      clipboardData.setData(type, content)
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
      document.querySelector('.ProseMirror')!.dispatchEvent(event)
    },
    type,
    content,
  )

/** Writes a word as an input method does, which first shows the typed letters. */
async function compose() {
  for (const text of ['n', 'ni', 'ni h', 'ni hao'])
    await protocol.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
  await protocol.send('Input.insertText', { text: '你好' })
}

const formats = [
  'bold',
  'italic',
  'strike',
  'list',
  'ordered-list',
  'check',
  'quote',
  'line',
  'code',
  'inline-code',
]

/** The edits that keep all letters, and those that may replace the selected ones. */
const edits = {
  format: (name = choose(formats)) =>
    page.$eval(`[role=toolbar] [data-type=${name}]`, button => (button as HTMLElement).click()),
  heading: () => press('Control', 'Alt', choose(['1', '2', '3'])),
  indent: () => press('Tab'),
} as const
const replacements = {
  type: () => page.keyboard.type('字'),
  split: () => press('Enter'),
  breakLine: () => press('Shift', 'Enter'),
  deleteBefore: () => press('Backspace'),
  deleteAfter: () => press('Delete'),
  compose,
  pasteText: () => paste('text/plain', choose(['一行', '段落\n\n- 项目\n- **粗**项'])),
  pasteHtml: () => paste('text/html', choose(['<b>粗</b>体', '<ul><li>项</li></ul><p>段</p>'])),
  pasteCells: () => paste('text/html', '<table><colgroup><col></colgroup><tr><td>甲<tr><td>乙</table>'),
} as const

test('no edit loses a letter, and one undo brings back the exact file', async () => {
  let history: string[] = []
  for (let count = 0; count < EDITS; count++) {
    if (count % 15 === 0) {
      history = [`SEED=${seed()}`]
      await open(choose(choose([documents, withTables])))
    }
    if (random(2)) history.push(await pointSomewhere())
    else await select(random(10_000) / 10_000, random(3) ? random(60) : 0)
    await delay(30)
    const before = await read()
    if (random(2)) {
      history.push(await pressMoves())
      expect(await read(), history.join('\n')).toBe(before)
    }
    const widths = await readWidths()
    const table = await readTable()
    const shownBefore = await page.evaluate(() => editorPage.describeAll())
    const selected = await copy()
    const mayReplace = random(2) === 0
    const name = choose(Object.keys(mayReplace ? replacements : edits))
    history.push(`${name} on "${selected.slice(0, 60)}"`)
    await { ...edits, ...replacements }[name as 'type']()
    await delay(60)

    const after = await read()
    const shown = await page.evaluate(() => editorPage.describeAll())
    // Pasted tables have one column.
    expect([1, ...widths], history.join('\n')).toEqual(expect.arrayContaining(await readWidths()))
    // A key press without a selection deletes at most one letter.
    const replaced = name === 'pasteCells' ? selected + table : selected
    const deleted = !mayReplace ? '' : replaced || (name.startsWith('delete') ? 'any' : '')
    const lost = findLost(textOf(shownBefore), textOf(shown), deleted)
    expect(deleted === 'any' ? lost.slice(1) : lost, history.join('\n')).toEqual([])
    const isInSource = !!(await page.$('.is-open'))
    await checkFile({ before, after, shownBefore, shown, isInSource }, history.join('\n'))

    if (after === before) continue
    await press('Control', 'z')
    expect(await read(), history.join('\n')).toBe(before)
    if (random(2)) await press('Control', 'y')
  }
}, 1e9)

test('wherever the keyboard leads in a table, typing adds no cell', async () => {
  const text = '上\n\n| 甲 | 乙 | 丙 |\n| - | - | - |\n| 1 | | 3 |\n| 4 | 5 | 6 |\n\n下\n'
  await open(text)
  await page.locator('.ProseMirror td').click()
  const history = [`SEED=${seed()}`]
  for (let count = 0; count < EDITS; count++) {
    history.push(choose(MOVES.slice(0, 6)))
    await press(history.at(-1) as 'Home')
    await delay(30)
    await page.keyboard.type('字')
    expect(await readWidths(), history.join(' ')).toEqual([3])
    await press('Control', 'z')
    expect(await read(), history.join(' ')).toBe(text)
  }
})

test('deleting, also with a held key, changes no other table or code than that of the caret', async () => {
  const text =
    '上\n\n| 甲 | 乙 |\n| - | - |\n| 1 | 2 |\n\n中\n\n```\n码\n```\n\n> | 丙 |\n> | - |\n\n---\n\n下\n'
  const readOthers = () =>
    page.$$eval('.ProseMirror :is(th, td, pre)', all =>
      all.flatMap(cell => (cell.contains(getSelection()!.focusNode) ? [] : cell.textContent)),
    )
  const history = [`SEED=${seed()}`]
  for (let count = 0; count < EDITS; count++) {
    await open(text)
    await select(random(10_000) / 10_000, 0)
    const others = await readOthers()
    const modifiers = choose(MODIFIERS)
    const key = choose(['Backspace', 'Delete'] as const)
    const isHeld = random(2) === 0
    history.push([...modifiers, key, isHeld ? 'held' : ''].join(' '))
    for (const modifier of modifiers) await page.keyboard.down(modifier)
    for (let presses = 0; presses < 6; presses++) await page.keyboard[isHeld ? 'down' : 'press'](key)
    for (const pressed of [key, ...modifiers]) await page.keyboard.up(pressed)
    expect(await readOthers(), history.join('\n')).toEqual(others)
  }
})

test('Ctrl+Backspace deletes a word whose format was typed as Markdown', async () => {
  await open('')
  await page.locator('.ProseMirror').click()
  await page.keyboard.type('one **two**')
  await press('Control', 'Backspace')
  expect(await read()).toBe('one\n')
})

test('an input method replaces a selected rule or the whole document, like the keyboard', async () => {
  const text = '| 甲 |\n| - |\n\n---\n'
  await open(text)
  await page.locator('.ProseMirror hr').click()
  await compose()
  await expect.poll(read).toBe('| 甲 |\n| - |\n\n你好\n')
  await press('Control', 'z')
  expect(await read()).toBe(text)
  await press('Control', 'a')
  await compose()
  await expect.poll(read).toBe('你好\n')
})

test('Tab stays in the text, and leads out of it after Escape', async () => {
  await open('# 题\n\n文\n\n> 引\n\n- 项\n\n```\n码\n```\n\n|格|\n|-|\n')
  const isInText = () => page.evaluate(() => document.activeElement!.matches('.ProseMirror'))
  for (const block of ['h1', 'p', 'blockquote p', 'li p', 'pre', 'th']) {
    await page.locator(`.ProseMirror ${block}`).click()
    for (const keys of [['Tab'], ['Shift', 'Tab'], ['Shift', 'Tab']] as const) await press(...keys)
    expect(await isInText(), block).toBe(true)
  }
  await press('Escape')
  await press('Shift', 'Tab')
  expect(await isInText()).toBe(false)
})

test('the keyboard selects a long document at once and page by page', async () => {
  await open(PARAGRAPHS)
  await page.locator('.ProseMirror > p').click()
  // While the page is still busy with its start, the editor may put the caret back where the click has set it.
  const selectAll = async () => {
    await press('Control', 'Home')
    await press('Control', 'Shift', 'End')
    return copy()
  }
  await expect.poll(selectAll).toBe(PARAGRAPHS)

  await press('Control', 'Home')
  for (let count = 0; count < 12; count++) await press('Shift', 'PageDown')
  await press('Shift', 'End')
  await expect.poll(copy).toBe(PARAGRAPHS)
})
