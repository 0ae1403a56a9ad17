import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { AppError } from '../../../common/app-error'
import { decodeText } from '../../../common/decode-text'
import { errorMessage } from '../../../common/error-message'

const MIB = 1024 * 1024
const MAX_XLSX_FILE_SIZE = 50 * MIB

export interface ParseResult {
  /** Empty on failure. */
  content: string
  metadata?: { pageCount: number } | { sheetNames: string[] }
  /** A message for the user; present only on failure. */
  error?: string
  /** Set when the failure lies in the file's content, so that trying again would not help. */
  errorType?: 'encrypted_pdf' | 'encrypted_word' | 'corrupted_file'
}

export interface ParseRequest {
  filePath: string
  /** The folder of the character maps, which a PDF needs when it does not embed its Chinese fonts. */
  cMapsDir: string
}

interface DocumentParser {
  extensions: string[]
  /** What the message of a failure begins with. */
  failure: string
  read(request: ParseRequest): Promise<ParseResult>
}

/** Each library is large, so it is loaded only for a file that needs it. */
const ALL_PARSERS: DocumentParser[] = [
  {
    extensions: ['.md', '.markdown', '.txt', '.csv', '.json', '.html'],
    failure: '读取文件失败',
    async read({ filePath }) {
      const content = decodeText(await readFile(filePath)).replace(/^\uFEFF/, '')
      // Word files and pictures with a changed extension have such characters near their beginning.
      if (content.slice(0, 8000).includes('\0')) throw new Error('The file does not contain text')
      return { content }
    },
  },
  {
    extensions: ['.pdf'],
    failure: 'PDF 解析失败',
    read: async request => (await import('./pdf-parser')).parsePdf(request),
  },
  {
    extensions: ['.docx', '.doc'],
    failure: 'DOCX 解析失败',
    read: async ({ filePath }) => (await import('./word-parser')).parseWord(filePath),
  },
  {
    extensions: ['.xlsx', '.xls'],
    failure: 'XLSX 解析失败',
    async read({ filePath }) {
      const file = await stat(filePath).catch((error: Error) => error)
      if (file instanceof Error) return failed(`读取文件失败: ${file.message}`)
      if (file.size > MAX_XLSX_FILE_SIZE)
        return failed(`文件过大（${(file.size / MIB).toFixed(1)}MB），XLSX 解析上限为 50MB`)
      return (await import('./spreadsheet-parser')).parseSpreadsheet(await readFile(filePath))
    },
  },
]

const failed = (error: string): ParseResult => ({ content: '', error })

const getParser = (filePath: string) =>
  ALL_PARSERS.find(({ extensions }) => extensions.includes(extname(filePath).toLowerCase())) ?? null

/** Reports an ordinary failure in the result. Throws only for an unknown type and for a scanned PDF. */
export async function parseDocument(request: ParseRequest): Promise<ParseResult> {
  const parser = getParser(request.filePath)
  if (!parser) {
    const supported = '.md, .markdown, .txt, .csv, .json, .pdf, .docx, .html, .doc'
    const extension = extname(request.filePath).toLowerCase()
    throw new AppError('validation', `不支持的文件格式: ${extension}。支持: ${supported}`)
  }
  try {
    return await parser.read(request)
  } catch (error) {
    if (error instanceof AppError) throw error
    return { ...failed(`${parser.failure}: ${errorMessage(error)}`), errorType: errorTypeOf(error) }
  }
}

function errorTypeOf(error: unknown): ParseResult['errorType'] {
  const { name, syscall } = error as NodeJS.ErrnoException
  if (syscall) return undefined
  return name === 'PasswordException' ? 'encrypted_pdf' : 'corrupted_file'
}
