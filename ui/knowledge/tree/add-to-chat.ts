import { toast } from 'sonner'
import {
  extensionOf,
  getCandidateParsedFileNames,
  isCompanion,
  withoutExtension,
} from '../../../common/knowledge'
import { parentPath } from '../../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { encodeAttachedTagPath } from '../../chat/attached-path'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import { findNodeInTree, isDocOrPdfFile } from '../tree-lookups'
import { lastSegment } from './rows'
import { checkBrandKnowledgeFileExists } from './tree-api'

const t = text('workspace')

const BINARY_EXTENSIONS = 'pdf docx doc xlsx xls pptx ppt png jpg jpeg gif bmp svg'.split(' ')

/** Finds a document's companion. One beside it is preferred, but either file may have been moved alone. */
function findParsedFileNode(nodes: KnowledgeTreeNode[], source: KnowledgeTreeNode) {
  const names = getCandidateParsedFileNames(source.name)
  const isBeside = (node: KnowledgeTreeNode) => parentPath(node.id) === parentPath(source.id)
  const tests: ((node: KnowledgeTreeNode) => boolean)[] = [
    ...names.map(name => (node: KnowledgeTreeNode) => isBeside(node) && node.name === name),
    node => isBeside(node) && isCompanion(node.name) && node.item?.original_file_name === source.name,
    node => names.includes(node.name),
  ]
  for (const test of tests) {
    const found = findNodeInTree(nodes, node => node.kind === 'file' && test(node))
    if (found) return found
  }
}

interface Tree {
  brandId: string
  nodes: KnowledgeTreeNode[]
  reload(): unknown
}

/** Returns the file that holds the text of the given one, or nothing when the agent could not read it. */
async function findReadableFile(file: KnowledgeTreeNode, { brandId, nodes, reload }: Tree) {
  const companion = isDocOrPdfFile(file.path) ? findParsedFileNode(nodes, file) : undefined
  if (companion) {
    if (await checkBrandKnowledgeFileExists(brandId, companion.path)) return companion
    reload()
  }
  return BINARY_EXTENSIONS.includes(extensionOf(file.path)) ? undefined : file
}

/** Puts a chip for each node into the chat's composer. */
export async function addToChat(chosen: KnowledgeTreeNode[], tree: Tree) {
  const insertChip = useWorkspaceStore.getState().insertChipToComposer
  if (!insertChip) return void toast.error(t('composerNotReady'), { description: t('composerNotReadyDesc') })

  const extensions: string[] = []
  for (const node of chosen) {
    if (node.kind === 'dir') {
      insertChip({ name: node.name, path: encodeAttachedTagPath(node.path), kind: 'dir' })
      continue
    }
    const path = (await findReadableFile(node, tree))?.path
    if (!path) {
      toast.error(t('common:knowledge.unsupportedFileType'), {
        description: t('common:knowledge.unsupportedFileTypeDesc'),
      })
      continue
    }
    const [name, extension] = [withoutExtension(lastSegment(path)), extensionOf(path)]
    insertChip({ name, path: encodeAttachedTagPath(path), kind: 'file', extension })
    extensions.push(extension)
  }
  tracker.track('workspace_knowledge_add_to_chat', {
    brand_id: tree.brandId,
    node_count: chosen.length,
    node_types: chosen.map(node => node.kind),
    item_extensions: extensions,
  })
}
