import { Node, type NodeViewProps, NodeViewWrapper, ReactNodeViewRenderer } from '@tiptap/react'
import { cn } from '../../kit/cn'
import type { ComposerChip } from '../../workspace-store'
import { FileChip } from '../files/file-chip'

export const CHIP_NODE = 'mentionChip'

/** Each chip carries what is sent for it, so chips of the same name cannot be mixed up. */
interface ChipAttributes extends Required<ComposerChip> {
  id: string | null
}

const defaults: ChipAttributes = { id: null, name: '', path: '', kind: 'file', extension: '', content: '' }

export function createChip({ name, path, kind, extension = '', content }: ComposerChip) {
  const label = `[${kind === 'dir' ? '文件夹' : '文件'}: ${name}]`
  const attrs: ChipAttributes = {
    id: `chip-${path}-${Date.now()}`,
    name,
    path,
    kind,
    extension,
    content: (kind === 'text' && content) || label,
  }
  return { type: CHIP_NODE, attrs }
}

/** A mention inside the editor. The caret cannot enter it, and one key press deletes it whole. */
export const MentionChipExtension = Node.create({
  name: CHIP_NODE,
  group: 'inline',
  inline: true,
  atom: true,

  addAttributes: () =>
    Object.fromEntries(
      Object.entries(defaults).map(([name, value]) => [
        name,
        {
          default: value,
          parseHTML: (element: HTMLElement) => element.getAttribute(`data-${name}`),
          renderHTML: (attributes: Record<string, unknown>) => ({ [`data-${name}`]: attributes[name] }),
        },
      ]),
    ),
  parseHTML: () => [{ tag: 'span[data-mention-chip]' }],
  renderHTML: ({ node, HTMLAttributes }) => [
    'span',
    { ...HTMLAttributes, 'data-mention-chip': '' },
    `[${node.attrs.name}]`,
  ],
  renderText: ({ node }) => `[${node.attrs.name}]`,
  addNodeView: () => ReactNodeViewRenderer(MentionChipView),
})

function MentionChipView({ node, selected }: NodeViewProps) {
  const { name, path, kind } = node.attrs as ChipAttributes
  return (
    <NodeViewWrapper as="span">
      <FileChip
        name={name}
        path={path}
        isDirectory={kind === 'dir'}
        tabIndex={-1}
        className={cn('max-w-36 bg-surface', selected && 'border-primary bg-primary-soft')}
      />
    </NodeViewWrapper>
  )
}
