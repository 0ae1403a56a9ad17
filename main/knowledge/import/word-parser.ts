import { readFile } from 'node:fs/promises'
import mammoth from 'mammoth'
// @ts-expect-error The module has no type declarations.
import { openArrayBuffer } from 'mammoth/lib/zipfile.js'
import { textToMarkdown } from '../../base/escape-markdown'
import { htmlToMarkdown } from '../../browser/html-to-markdown'
import type { ParseResult } from './parsers'

/** Pictures stay in the document itself. In its text they would be megabytes of Base64. */
const withoutPictures = { convertImage: mammoth.images.imgElement(async () => ({ src: '' })) }

/** Marks the container that holds old Word documents and encrypted new ones, whatever their extension. */
const CONTAINER_SIGNATURE = Buffer.from('d0cf11e0', 'hex')
const ENCRYPTED_STREAM = Buffer.from('EncryptedPackage', 'utf16le')

/** The converter drops simple fields and phonetic guides together with their text, but reads smart tags. */
const DROPPED_ELEMENTS = /(?<=<\/?w:)(?:fldSimple|ruby|rubyBase)(?=[\s>])/g

async function openReadable(docx: Buffer) {
  const file = await openArrayBuffer(docx)
  return {
    ...file,
    async read(name: string, encoding?: string) {
      const part: string | Uint8Array = await file.read(name, encoding)
      return typeof part === 'string' ? part.replace(DROPPED_ELEMENTS, 'smartTag') : part
    },
  }
}

export async function parseWord(path: string): Promise<ParseResult> {
  const buffer = await readFile(path)
  if (buffer.subarray(0, 4).equals(CONTAINER_SIGNATURE)) {
    if (buffer.includes(ENCRYPTED_STREAM))
      return { content: '', error: 'DOCX 解析失败: 文件已加密', errorType: 'encrypted_word' }
    const { default: WordExtractor } = await import('word-extractor')
    return { content: textToMarkdown((await new WordExtractor().extract(buffer)).getBody().trim()) }
  }
  // The type declarations leave out that the converter accepts an opened file.
  const document = { file: await openReadable(buffer) } as never
  const { value: html } = await mammoth.convertToHtml(document, withoutPictures)
  if (!html.trim()) return { content: (await mammoth.extractRawText(document)).value.trim() }
  return { content: htmlToMarkdown(html).trim() }
}
