import { readFile } from 'node:fs/promises'
import mammoth from 'mammoth'
import { htmlToMarkdown } from '../../browser/html-to-markdown'
import type { ParseResult } from './parsers'

/** Pictures stay in the document itself. In its text they would be megabytes of Base64. */
const withoutPictures = { convertImage: mammoth.images.imgElement(async () => ({ src: '' })) }

/** Marks the container that holds old Word documents and encrypted new ones, whatever their extension. */
const CONTAINER_SIGNATURE = Buffer.from('d0cf11e0', 'hex')
const ENCRYPTED_STREAM = Buffer.from('EncryptedPackage', 'utf16le')

export async function parseWord(path: string): Promise<ParseResult> {
  const buffer = await readFile(path)
  if (buffer.subarray(0, 4).equals(CONTAINER_SIGNATURE)) {
    if (buffer.includes(ENCRYPTED_STREAM))
      return { content: '', error: 'DOCX 解析失败: 文件已加密', errorType: 'encrypted_word' }
    const { default: WordExtractor } = await import('word-extractor')
    return { content: (await new WordExtractor().extract(buffer)).getBody().trim() }
  }
  const { value: html } = await mammoth.convertToHtml({ buffer }, withoutPictures)
  if (!html.trim()) return { content: (await mammoth.extractRawText({ buffer })).value.trim() }
  return { content: htmlToMarkdown(html).trim() }
}
