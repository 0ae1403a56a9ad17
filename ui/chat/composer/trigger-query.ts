import type { EditorState } from '@tiptap/pm/state'
import type { MentionFilter } from './mention-search'

const MAX_LOOK_BACK = 200

export const AT_PREFIXES = { file: 'File:', dir: 'Folder:' } as const

/** What the user has typed after an "@" or a "/". */
export interface TriggerQuery {
  trigger: '@' | '/'
  filter: MentionFilter
  searchText: string
  /** Includes the trigger character. */
  range: { from: number; to: number }
}

/** Finds the query that ends at the cursor. A mention wins over a command. */
export function detectQuery({ doc, selection }: EditorState): TriggerQuery | null {
  const to = selection.from
  const before = doc.textBetween(Math.max(0, to - MAX_LOOK_BACK), to, '\n', '\0')
  const word = before.split(/[ \n\0]/).pop()!
  const trigger = (['@', '/'] as const).find(character => word.includes(character))
  if (!trigger) return null

  const typed = word.slice(word.lastIndexOf(trigger) + 1)
  const range = { from: to - typed.length - 1, to }
  const filter =
    trigger === '@' && (['file', 'dir'] as const).find(kind => typed.startsWith(AT_PREFIXES[kind]))
  return filter
    ? { trigger, range, filter, searchText: typed.slice(AT_PREFIXES[filter].length) }
    : { trigger, range, filter: 'all', searchText: typed }
}
