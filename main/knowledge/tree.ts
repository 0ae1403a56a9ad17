import { mkdirSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import {
  companionStem,
  documentOfCompanion,
  getSystemFileDisplayName,
  isCompanion,
  isSupportedFile,
  KNOWLEDGE_PREFIX,
  KNOWLEDGE_SYSTEM_DIRS,
  withoutExtension,
  withoutKnowledgePrefix,
} from '../../common/knowledge'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'
import { statIfThere } from '../base/files'
import { type KnowledgeFolder, ROOT } from './folder'
import { itemTypeOf, summarize } from './item-records'

const FILES_PER_SLICE = 500
const { compare } = new Intl.Collator('zh-CN')

/** Reads a brand's tree from disk. The system folders come first, whether they exist or not. */
export async function getTree(folder: KnowledgeFolder): Promise<KnowledgeTreeNode[]> {
  mkdirSync(folder.absolute(ROOT), { recursive: true })
  const found = await scan(folder, ROOT)
  const systemFolders = Object.values(KNOWLEDGE_SYSTEM_DIRS).map<KnowledgeTreeNode>(
    ({ path, displayName }) => ({
      id: path,
      name: displayName,
      path: KNOWLEDGE_PREFIX + path,
      kind: 'dir',
      isSystemDir: true,
      children: found.find(node => node.id === path)?.children ?? [],
    }),
  )
  return [...systemFolders, ...found.filter(node => !Object.hasOwn(KNOWLEDGE_SYSTEM_DIRS, node.id))]
}

async function scan(folder: KnowledgeFolder, parent: string): Promise<KnowledgeTreeNode[]> {
  const nodes: KnowledgeTreeNode[] = []
  for (const { name, path, isFolder } of await folder.entries(parent)) {
    if (isFolder) {
      const children = await scan(folder, path)
      nodes.push({ id: withoutKnowledgePrefix(path), name, path, kind: 'dir', isSystemDir: false, children })
    } else if (isSupportedFile(name) && nodes.push(fileNode(folder, path, name)) % FILES_PER_SLICE === 0)
      await nextTurn()
  }
  return sorted(nodes)
}

function fileNode(folder: KnowledgeFolder, path: string, name: string): KnowledgeTreeNode {
  const updatedAt = statIfThere(folder.absolute(path))?.mtimeMs ?? Date.now()
  const displayName = getSystemFileDisplayName(path)
  const original = isCompanion(name) ? documentOfCompanion(name) : null
  const described = { item_type: itemTypeOf(path), title: withoutExtension(name) } as const
  return {
    id: withoutKnowledgePrefix(path),
    name: displayName ?? name,
    path,
    kind: 'file',
    isSystemFile: displayName !== null,
    ...(displayName && { systemFileDisplayName: displayName }),
    updatedAt,
    item: {
      ...summarize(folder.brandId, path, described, new Date(updatedAt).toISOString()),
      original_file_name: original,
      original_file_path: original && KNOWLEDGE_PREFIX + original,
    },
  }
}

/** Folders come before files, and a companion sorts by the name of its document. */
function sorted(nodes: KnowledgeTreeNode[]) {
  return nodes
    .map(node => {
      const companion = isCompanion(node.name)
      const base = companion ? companionStem(node.name) : withoutExtension(node.name)
      return { node, base, file: Number(node.kind === 'file'), companion: Number(companion) }
    })
    .sort(
      (a, b) =>
        a.file - b.file ||
        compare(a.base, b.base) ||
        a.companion - b.companion ||
        compare(a.node.name, b.node.name),
    )
    .map(({ node }) => node)
}
