import mammoth from 'mammoth'
import { extensionOf } from '../../../common/knowledge'
import { htmlToMarkdown } from '../../browser/html-to-markdown'
import type { ParseResult } from './parsers'

/** Pictures stay in the document itself. In its text they would be megabytes of Base64. */
const withoutPictures = { convertImage: mammoth.images.imgElement(async () => ({ src: '' })) }

export async function parseWord(path: string): Promise<ParseResult> {
  if (extensionOf(path) === 'doc') {
    const { default: WordExtractor } = await import('word-extractor')
    return { content: (await new WordExtractor().extract(path)).getBody().trim() }
  }
  const { value: html } = await mammoth.convertToHtml({ path }, withoutPictures)
  if (!html.trim()) return { content: (await mammoth.extractRawText({ path })).value.trim() }
  return { content: htmlToMarkdown(html).trim() }
}
