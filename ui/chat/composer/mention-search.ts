import { extensionOf, isTextIndexable } from '../../../common/knowledge'
import { KNOWLEDGE_ROOT, type KnowledgePath } from '../../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'

const MAX_RESULTS = 50
/** Added to the position of a match in the path, so that matches in the name come first. */
const PATH_MATCH_PENALTY = 1000

export type MentionFilter = 'all' | 'file' | 'dir'

/** A file or folder that can be mentioned. */
export interface MentionItem {
  name: string
  path: KnowledgePath
  kind: 'file' | 'dir'
  parentPath: KnowledgePath
  extension: string
  isSystem: boolean
  lowerName: string
  lowerPath: string
}

/** Lists the folders and the files that the agent can read, each folder before its contents. */
export const flattenTree = (nodes: KnowledgeTreeNode[], parentPath = KNOWLEDGE_ROOT): MentionItem[] =>
  nodes.flatMap(({ name, path, kind, children = [], isSystemDir, isSystemFile }) => {
    if (kind === 'file' && !isTextIndexable(path)) return []
    const item = {
      name,
      path,
      kind,
      parentPath,
      extension: kind === 'file' ? extensionOf(path) : '',
      isSystem: !!(isSystemDir || isSystemFile),
      lowerName: name.toLowerCase(),
      lowerPath: path.toLowerCase(),
    }
    return [item, ...flattenTree(children, path)]
  })

export function searchMentions(
  items: MentionItem[],
  filter: MentionFilter,
  searchText: string,
): MentionItem[] {
  const query = searchText.trim().toLowerCase()
  const matches: { item: MentionItem; score: number }[] = []
  for (const item of items) {
    if (filter !== 'all' && item.kind !== filter) continue
    const inName = item.lowerName.indexOf(query)
    const inPath = item.lowerPath.indexOf(query)
    if (inName >= 0) matches.push({ item, score: inName })
    else if (inPath >= 0) matches.push({ item, score: PATH_MATCH_PENALTY + inPath })
  }
  return matches
    .sort((a, b) => a.score - b.score)
    .slice(0, MAX_RESULTS)
    .map(({ item }) => item)
}
