import { rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { AppError } from '../../common/app-error'
import { decodeText } from '../../common/decode-text'
import { changeFile, replaceFile, retryWhileInUse, statIfThere } from '../../common/files'
import type { FileInformation } from '../../common/ipc/requests-files'
import { extensionOf } from '../../common/knowledge'
import { log } from '../base/log'

const mediaTypes: Record<string, string> = {
  pdf: 'application/pdf',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
}

/** The file types that may be opened with the system's programs. None of them is executable. */
const LOCALFILES_OPEN_ALLOWED_EXTENSIONS = [
  ...['md', 'txt', 'pdf', 'doc', 'docx', 'ppt', 'pptx', 'xls', 'xlsx', 'csv', 'rtf'],
  ...['json', 'yaml', 'yml', 'xml', 'ini', 'toml', 'log'],
  ...['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'ico', 'tiff', 'tif'],
]

export function describeFile(path: string): FileInformation {
  const file = found(path)
  return {
    exists: true,
    name: basename(path),
    size: file.size,
    mtime: file.mtime.toISOString(),
    birthtime: file.birthtime.toISOString(),
    isFile: file.isFile(),
    isDirectory: file.isDirectory(),
    fullPath: path,
  }
}

export async function readText(path: string): Promise<string> {
  return decodeText(await readFile(existingFile(path)))
}

/** Returns the path of a readable file and its media type. */
export function findContent(path: string) {
  const extension = extensionOf(path)
  const mime = Object.hasOwn(mediaTypes, extension) ? mediaTypes[extension] : 'application/octet-stream'
  return { path: existingFile(path), mime }
}

export function writeText(path: string, content: string, expected?: string) {
  changeFile(path, bytes => {
    const stored = bytes && decodeText(bytes)
    if (expected === undefined || stored === expected || stored === content) return content
    throw new AppError('conflict', '文件已被修改或删除', { type: bytes ? 'changed' : 'missing' })
  })
}

export function writeImage(path: string, dataUrl: string) {
  const [, body] = /^data:image\/\w+;base64,(.+)$/s.exec(dataUrl) ?? []
  if (!body) throw new AppError('validation', 'Invalid data URL format')
  const content = Buffer.from(body, 'base64')
  if (!content.length) throw new AppError('validation', 'Decoded buffer is empty')
  replaceFile(path, content)
}

export function deleteFile(path: string) {
  if (!statIfThere(path)) throw notFound(path)
  retryWhileInUse(() => rmSync(path))
}

/** Returns the path if the file may be opened with a system program, and throws otherwise. */
export function openablePath(path: string): string {
  found(path)
  const extension = extensionOf(path)
  if (!LOCALFILES_OPEN_ALLOWED_EXTENSIONS.includes(extension))
    throw new AppError(
      'validation',
      `File type '.${extension || 'unknown'}' is not allowed to be opened externally`,
    )
  return path
}

export function existingPath(path: string): string {
  found(path)
  return path
}

function existingFile(path: string): string {
  if (!found(path).isFile()) throw notFound(path)
  return path
}

function found(path: string) {
  const file = statIfThere(path)
  if (file) return file
  log.warn('[IPC] File not found at raw path:', path)
  throw notFound(path)
}

const notFound = (path: string) => new AppError('not_found', 'File not found', { filename: basename(path) })
