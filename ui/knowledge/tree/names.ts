import type { KnowledgePath } from '../../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { text } from '../../texts'
import { lastSegment, type NodeKind } from './rows'

const t = text('workspace')

const ILLEGAL_CHARACTERS = /[\\/:*?"<>|]/
/** File systems allow 255 bytes. The rest is room for the extension and the suffix of a copy. */
const MAX_NAME_BYTES = 240
export const FILE_EXTENSION = /\.\w+$/

/** The entry that is being named. A new one has no node yet. */
export interface NamedEntry {
  kind: NodeKind
  parentId: KnowledgePath
  node?: KnowledgeTreeNode
}

/** Returns the name on disk for a typed name. A file keeps its extension, and a new document is Markdown. */
export function finalName({ kind, node }: NamedEntry, typed: string) {
  if (kind === 'dir') return typed
  const extension = FILE_EXTENSION.exec(node?.name ?? '')?.[0] ?? '.md'
  return typed.endsWith(extension) ? typed : typed + extension
}

/** Returns the warning for a name that cannot be used. System entries clash under both of their names. */
export function checkName(entry: NamedEntry, typed: string, siblings: KnowledgeTreeNode[]) {
  if (ILLEGAL_CHARACTERS.test(typed)) return t('knowledge.list.illegalChars')
  // The tree hides such an entry, so it would seem lost.
  if (typed.startsWith('.')) return '名称不能以 . 开头'
  if (new TextEncoder().encode(typed).length > MAX_NAME_BYTES) return '名称太长，请缩短后重试'
  const wanted = [typed, finalName(entry, typed)].map(name => name.toLowerCase())
  const isTaken = siblings.some(
    ({ id, name, path }) =>
      id !== entry.node?.id &&
      (wanted.includes(name.toLowerCase()) || wanted[1] === lastSegment(path).toLowerCase()),
  )
  if (!isTaken) return
  const type = t(entry.kind === 'dir' ? 'knowledge.list.folderType' : 'knowledge.list.fileType')
  return t('knowledge.list.duplicateName', { name: typed, type })
}
