import { documentNameOf } from '../../common/knowledge'
import type { KnowledgePath } from '../../common/knowledge-path'
import type { KnowledgeTreeItem } from '../../common/knowledge-records'

/** The fields of a knowledge item that the document pane and the delete confirmation read. */
export type DocumentItem = Pick<KnowledgeTreeItem, 'id' | 'brand_id' | 'title' | 'file_path'>

/** Builds the item from the path alone, so that a document opens without waiting for the index. */
export const itemOfPath = (brandId: string, path: KnowledgePath): DocumentItem => ({
  id: path,
  brand_id: brandId,
  title: documentNameOf(path),
  file_path: path,
})
