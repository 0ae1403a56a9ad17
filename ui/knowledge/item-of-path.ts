import {
  documentOfCompanion,
  getSystemFileDisplayName,
  isCompanion,
  withoutExtension,
} from '../../common/knowledge'
import type { KnowledgePath } from '../../common/knowledge-path'
import type { KnowledgeTreeItem } from '../../common/knowledge-records'

/** The fields of a knowledge item that the document pane and the delete confirmation read. */
export type DocumentItem = Pick<KnowledgeTreeItem, 'id' | 'brand_id' | 'title' | 'file_path'>

/** Builds the item from the path alone, so that a document opens without waiting for the index. */
export function itemOfPath(brandId: string, path: KnowledgePath): DocumentItem {
  const fileName = path.split('/').pop()!
  const title = isCompanion(fileName)
    ? withoutExtension(documentOfCompanion(fileName))
    : (getSystemFileDisplayName(path) ?? fileName.replace(/(?<=.)\.\w+$/, ''))
  return { id: path, brand_id: brandId, title, file_path: path }
}
