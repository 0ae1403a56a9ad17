import { readFile } from 'node:fs/promises'
import { textToMarkdown } from '../../base/escape-markdown'
import type { ParseRequest, ParseResult } from './parsers'
import { findLines, joinPages, type Line, type TypedText } from './pdf-layout'
import { cleanPdfTextForScannerDetection, isGarbled, NeedsRemoteParseError } from './pdf-text'

const LEAST_CHARACTERS_PER_PAGE = 10

export async function parsePdf({ filePath, cMapsDir }: ParseRequest): Promise<ParseResult> {
  // Once its worker module is loaded, the library runs it in this thread instead of looking for its file.
  // @ts-expect-error The module has no type declarations.
  await import('pdfjs-dist/legacy/build/pdf.worker.mjs')
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const pdf = await getDocument({
    data: new Uint8Array(await readFile(filePath)),
    cMapUrl: `${cMapsDir}/`,
    isEvalSupported: false,
    verbosity: VerbosityLevel.ERRORS,
  }).promise

  const pageCount = pdf.numPages
  const pages: Line[][] = []
  for (let number = 1; number <= pageCount; number++) {
    const page = await pdf.getPage(number)
    const { items } = await page.getTextContent()
    const typedTexts = (await page.getAnnotations()).map(typedTextOf).filter(({ text }) => text)
    pages.push(
      findLines(
        items.filter(item => 'str' in item),
        typedTexts,
      ),
    )
  }
  const { Creator = '', Producer = '' } = (await pdf.getMetadata()).info as Record<string, string>
  const content = joinPages(pages, `${Creator} ${Producer}`).trim()

  const { length } = cleanPdfTextForScannerDetection(content)
  if (length < LEAST_CHARACTERS_PER_PAGE * pageCount || isGarbled(content)) {
    const message = `PDF 可能为扫描版（共 ${pageCount} 页，有效提取 ${length} 字符），需要远程 OCR 解析。`
    throw new NeedsRemoteParseError(filePath, 'pdf_ocr', pageCount, message)
  }
  return { content: textToMarkdown(content), metadata: { pageCount } }
}

/** Returns the value of a text field or a selection, or a text that was typed onto the page. */
function typedTextOf(annotation: Record<string, any>): TypedText {
  const { subtype, fieldType, fieldValue, options, contentsObj, rect } = annotation
  if (subtype === 'FreeText') return { text: String(contentsObj?.str ?? ''), rect }
  if (!['Tx', 'Ch'].includes(fieldType)) return { text: '', rect }
  const shown = (value: string) =>
    options?.find((option: Record<string, string>) => option.exportValue === value)?.displayValue ?? value
  return { text: [fieldValue ?? []].flat().map(shown).join(' '), rect }
}
