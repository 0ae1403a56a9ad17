import { extensionOf } from '../../common/knowledge'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'

const DOC_OR_PDF_EXTENSIONS = ['pdf', 'docx', 'doc']

/** Returns the first node that passes the test, searching depth first. */
export function findNodeInTree(
  nodes: readonly KnowledgeTreeNode[],
  test: (node: KnowledgeTreeNode) => boolean,
): KnowledgeTreeNode | undefined {
  for (const node of nodes) {
    const found = test(node) ? node : findNodeInTree(node.children ?? [], test)
    if (found) return found
  }
}

export const findNodeById = (nodes: readonly KnowledgeTreeNode[], id: string) =>
  findNodeInTree(nodes, node => node.id === id)

export const isDocOrPdfFile = (fileName: string) => DOC_OR_PDF_EXTENSIONS.includes(extensionOf(fileName))
