import type { Editor, JSONContent } from '@tiptap/react'
import { FileText, Folder } from 'lucide-react'
import { type ReactNode, useMemo } from 'react'
import { getDisplayPath } from '../../../common/knowledge'
import { KNOWLEDGE_ROOT } from '../../../common/knowledge-path'
import { sliceText } from '../../../common/slice-text'
import { useKnowledgeTree } from '../../knowledge/use-knowledge-tree'
import { useWorkspaceStore } from '../../workspace-store'
import { escapePath } from '../files/file-paths'
import { KnowledgeFileIcon } from '../files/knowledge-file-icon'
import { filterSuggestions } from '../suggestions'
import { toInlineContent } from './editor-document'
import { createChip } from './mention-chip'
import { flattenTree, type MentionItem, searchMentions } from './mention-search'
import { AT_PREFIXES, type TriggerQuery } from './trigger-query'
import { trackMention } from './use-mention-editor'

/** A row of the list that opens for an "@" or a "/". */
export interface Option {
  icon: ReactNode
  label: string
  detail?: string
  choose(): void
}

const MENTION_SHORTCUT_OPTIONS = [
  { label: 'Files', detail: '只查找文件', prefix: AT_PREFIXES.file, Icon: FileText },
  { label: 'Folder', detail: '只查找文件夹', prefix: AT_PREFIXES.dir, Icon: Folder },
]

/** Returns what the user can choose for the query. A choice replaces the query's text in the editor. */
export function useOptions(editor: Editor, query: TriggerQuery | null): Option[] {
  const brandId = useWorkspaceStore(store => store.currentBrand?.id)
  const { tree } = useKnowledgeTree({ brandId })
  const items = useMemo(() => flattenTree(tree), [tree])
  if (!query) return []

  const { trigger, filter, searchText, range } = query
  const insert = (content: JSONContent | JSONContent[]) =>
    editor.chain().focus().insertContentAt(range, content).run()

  if (trigger === '/')
    return filterSuggestions(searchText).map(({ Icon, label, prompt }) => ({
      icon: <Icon className="size-4 text-muted-foreground" />,
      label,
      choose: () => insert(toInlineContent(prompt)),
    }))

  const shortcuts = filter === 'all' && !searchText ? MENTION_SHORTCUT_OPTIONS : []
  return [
    ...shortcuts.map(({ label, detail, prefix, Icon }) => ({
      icon: <Icon className="size-4 text-muted-foreground" />,
      label,
      detail,
      choose: () => insert(toInlineContent(`@${prefix}`)),
    })),
    ...searchMentions(items, filter, searchText).map(item => ({
      icon: (
        <KnowledgeFileIcon fileName={item.path} isDirectory={item.kind === 'dir'} isSystem={item.isSystem} />
      ),
      label: item.name,
      detail: locationOf(item),
      choose() {
        insert(createChip({ ...item, path: escapePath(item.path) }))
        trackMention(item, 'at_popover')
      },
    })),
  ]
}

function locationOf({ parentPath }: MentionItem) {
  if (parentPath === KNOWLEDGE_ROOT) return undefined
  const location = getDisplayPath(parentPath)
  return location.length > 40 ? `...${sliceText(location, -37)}` : location
}
