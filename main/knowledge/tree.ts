import { mkdirSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { statIfThere } from '../../common/files'
import {
  companionStem,
  documentOfCompanion,
  getSystemFileDisplayName,
  isCompanion,
  isSupportedFile,
  isSystemFolder,
  KNOWLEDGE_SYSTEM_DIRS,
  withoutExtension,
} from '../../common/knowledge'
import { childPath, KNOWLEDGE_ROOT, type KnowledgePath } from '../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'
import { log } from '../base/log'
import type { KnowledgeFolder } from './folder'
import { itemTypeOf, summarize } from './item-records'

const FILES_PER_SLICE = 500
const { compare } = new Intl.Collator('zh-CN')

/** Reads a brand's tree from disk. The system folders come first, whether they exist or not. */
export async function getTree(folder: KnowledgeFolder): Promise<KnowledgeTreeNode[]> {
  mkdirSync(folder.absolute(KNOWLEDGE_ROOT), { recursive: true })
  const found = await scan(folder, KNOWLEDGE_ROOT)
  const systemFolders = Object.values(KNOWLEDGE_SYSTEM_DIRS).map(({ path: name, displayName }) => {
    const path = childPath(KNOWLEDGE_ROOT, name)
    const onDisk = found.find(node => node.path === path)
    const missing = { id: path, path, kind: 'dir' as const, children: [] }
    return { ...missing, ...onDisk, name: displayName, isSystemDir: true }
  })
  return [...systemFolders, ...found.filter(node => !isSystemFolder(node.path))]
}

async function scan(folder: KnowledgeFolder, parent: KnowledgePath): Promise<KnowledgeTreeNode[]> {
  const nodes: KnowledgeTreeNode[] = []
  for (const { name, path, isFolder } of await folder.entries(parent)) {
    if (isFolder) {
      const children = await scan(folder, path).catch(error => {
        log.warn(`[KnowledgeService] Failed to read folder ${path}:`, error)
      })
      const node = { id: path, name, path, kind: 'dir' as const, isSystemDir: false }
      nodes.push({ ...node, children: children ?? [], ...(!children && { isUnreadable: true }) })
    } else if (isSupportedFile(name) && nodes.push(fileNode(folder, path, name)) % FILES_PER_SLICE === 0)
      await nextTurn()
  }
  return sorted(nodes)
}

function fileNode(folder: KnowledgeFolder, path: KnowledgePath, name: string): KnowledgeTreeNode {
  const updatedAt = statIfThere(folder.absolute(path))?.mtimeMs ?? Date.now()
  const displayName = getSystemFileDisplayName(path)
  const original = isCompanion(name) ? documentOfCompanion(name) : null
  const described = { item_type: itemTypeOf(path), title: withoutExtension(name) } as const
  return {
    id: path,
    name: displayName ?? name,
    path,
    kind: 'file',
    isSystemFile: displayName !== null,
    ...(displayName && { systemFileDisplayName: displayName }),
    updatedAt,
    item: {
      ...summarize(folder.brandId, path, described, new Date(updatedAt).toISOString()),
      original_file_name: original,
      original_file_path: original && childPath(KNOWLEDGE_ROOT, original),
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
