import { AppError } from '../../../common/app-error'
import { EXPORTABLE_TEXT_EXTENSIONS, extensionOf } from '../../../common/knowledge'
import { desktopAPI } from '../../bridge'
import { escapePath } from '../../chat/files/file-paths'
import type { FileLoadResult } from '../../viewers/file-types'
import type { DocumentItem } from '../item-of-path'

export type DocumentContent = FileLoadResult & { content: string }

export const brandPathOf = (item: DocumentItem) => `/brands/${item.brand_id}/${item.file_path}`

/** The main process decodes the path, so a "%" in a name must be escaped. */
export const bridgePathOf = (item: DocumentItem) => escapePath(brandPathOf(item))

export const isTextItem = (item: DocumentItem) =>
  EXPORTABLE_TEXT_EXTENSIONS.includes(extensionOf(item.file_path))

/** Reads the stored file. It never rejects: a failure is marked in the result. */
export async function loadContent(item: DocumentItem): Promise<DocumentContent> {
  const { readText, getUrl, readInfo } = desktopAPI.localfiles
  const path = bridgePathOf(item)
  const contentType = isTextItem(item) ? 'text' : 'binary'
  const [{ data, error }, info] = await Promise.all([
    contentType === 'text' ? readText(path) : getUrl(path),
    readInfo(path),
  ])
  if (data === undefined)
    return { content: '', contentType, failure: error?.code === 'not_found' ? 'missing' : 'unreadable' }
  return {
    content: data,
    contentType,
    lastModified: info.data && Date.parse(info.data.mtime),
  }
}

export async function saveContent(item: DocumentItem, content: string, expected?: string) {
  const { error } = await desktopAPI.localfiles.writeText(bridgePathOf(item), content, expected)
  if (error) throw new AppError(error.code, error.message, error.details)
}
