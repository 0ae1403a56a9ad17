import { readFile } from 'node:fs/promises'
import mammoth from 'mammoth'
// @ts-expect-error The module has no type declarations.
import { openArrayBuffer } from 'mammoth/lib/zipfile.js'
import { textToMarkdown } from '../../base/escape-markdown'
import { htmlToMarkdown } from '../../browser/html-to-markdown'
import { preprocessHtml } from '../../browser/preprocess-html'
import type { ParseResult } from './parsers'

/** Pictures stay in the document itself. In its text they would be megabytes of Base64. */
const withoutPictures = { convertImage: mammoth.images.imgElement(async () => ({ src: '' })) }

/** Marks the container that holds old Word documents and encrypted new ones, whatever their extension. */
const CONTAINER_SIGNATURE = Buffer.from('d0cf11e0', 'hex')
const ENCRYPTED_STREAM = Buffer.from('EncryptedPackage', 'utf16le')

/** The converter drops these elements together with their text, but reads others of the same meaning. */
const READ_AS: Record<string, string> = {
  'w:fldSimple': 'w:smartTag',
  'w:ruby': 'w:smartTag',
  'w:rubyBase': 'w:smartTag',
  'w:bdo': 'w:smartTag',
  'w:cr': 'w:br',
  'v:oval': 'v:rect',
  // Without its name, a box is read as the text "☒" or "☐".
  'w14:checkbox': 'w14:box',
  'm:r': 'w:r',
  'm:t': 'w:t',
}
/** What surrounds the parts of a formula, which are written on one line. */
const FORMULA_SIGNS: Record<string, string> = { num: '(', den: '/(', sup: '^(', sub: '_(', rad: '√(' }

const TAG = /<(\/?)(\w+:\w+)((?:"[^"]*"|[^">])*>)/g

const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`

function makeReadable(tag: string, slash: string, name: string, rest: string) {
  if (READ_AS[name]) return `<${slash}${READ_AS[name]}${rest}`
  const [, part] = /^m:(?!\w*Pr$)(\w+)/.exec(name) ?? []
  if (!part || rest.endsWith('/>')) return tag
  const sign = FORMULA_SIGNS[part]
  if (slash) return `${sign ? run(')') : ''}</w:smartTag>`
  return `<w:smartTag>${sign ? run(sign) : ''}`
}

/** Encloses the number of a list item, which the converter does not read. */
const NUMBER = '\ufdd7'
const CHOICE_OR_LIST_ITEM =
  /<(\/?)mc:Choice\b|<w:numPr>\s*(?:<w:ilvl w:val="(\d+)"\s*\/>)?\s*<w:numId w:val="(\d+)"\s*\/>(?:(?!<\/w:pPr>).)*<\/w:pPr>/gs

/** Writes the numbers of list items into the text, so that a list can go on after a paragraph that interrupts it. */
function numberItems(part: string) {
  const counts = new Map<string, number[]>()
  // Text boxes are stored twice. The converter does not read the choice, but its fallback.
  let choices = 0
  return part.replace(CHOICE_OR_LIST_ITEM, (properties, slash, level = '0', list) => {
    if (!list) choices += slash ? -1 : 1
    if (!list || choices) return properties
    const numbers = (counts.get(list) ?? []).slice(0, Number(level) + 1)
    numbers[level] = (numbers[level] ?? 0) + 1
    counts.set(list, numbers)
    return properties + run(NUMBER + numbers[level] + NUMBER)
  })
}

const takeNumbers = (html: string) =>
  html
    .replace(new RegExp(`<ol><li>${NUMBER}(\\d+)${NUMBER}`, 'g'), '<ol start="$1"><li>')
    .replace(new RegExp(`${NUMBER}\\d+${NUMBER}`, 'g'), '')
    .replaceAll('<li></li>', '')

async function openReadable(docx: Buffer) {
  const file = await openArrayBuffer(docx)
  return {
    ...file,
    async read(name: string, encoding?: string) {
      const part: string | Uint8Array = await file.read(name, encoding)
      return typeof part === 'string' ? numberItems(part.replace(TAG, makeReadable)) : part
    },
  }
}

/** Web applications often store a whole web page in this part and leave its conversion to Word. */
const EMBEDDED_PAGE = 'word/afchunk.mht'

async function readEmbeddedPage(file: Awaited<ReturnType<typeof openReadable>>) {
  if (!file.exists(EMBEDDED_PAGE)) return ''
  const encoded = Buffer.from(await file.read(EMBEDDED_PAGE)).toString('latin1')
  const bytes = encoded
    .replace(/=\r?\n/g, '')
    .replace(/=([\dA-F]{2})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
  const [page] = /<.*>/s.exec(Buffer.from(bytes, 'latin1').toString()) ?? ['']
  return preprocessHtml(page, { removeSelectors: ['head', 'style', 'script', 'img'] })
}

export async function parseWord(path: string): Promise<ParseResult> {
  const buffer = await readFile(path)
  if (buffer.subarray(0, 4).equals(CONTAINER_SIGNATURE)) {
    if (buffer.includes(ENCRYPTED_STREAM))
      return { content: '', error: 'DOCX 解析失败: 文件已加密', errorType: 'encrypted_word' }
    const { default: WordExtractor } = await import('word-extractor')
    return { content: textToMarkdown((await new WordExtractor().extract(buffer)).getBody().trim()) }
  }
  const file = await openReadable(buffer)
  // The type declarations leave out that the converter accepts an opened file.
  const document = { file } as never
  const { value } = await mammoth.convertToHtml(document, withoutPictures)
  const html = takeNumbers(value).trim() || (await readEmbeddedPage(file))
  if (!html) return { content: takeNumbers((await mammoth.extractRawText(document)).value).trim() }
  return { content: htmlToMarkdown(html).trim() }
}
