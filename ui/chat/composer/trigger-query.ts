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

/** Matches the characters that open a list: not those inside a web or e-mail address, and no "/" between words. */
const openings = {
  '@': /(?<![\w/.~%+=&#?-])@/g,
  '/': /(?<![\p{L}\p{N}_:/.~%+=&#?-])\//gu,
} as const

/** Finds the query that ends at the cursor. A mention wins over a command. */
export function detectQuery({ doc, selection }: EditorState): TriggerQuery | null {
  const to = selection.from
  const before = doc.textBetween(Math.max(0, to - MAX_LOOK_BACK), to, '\n', '\0')
  const word = before.split(/[ \n\0]/).pop()!
  const opening = [...word.matchAll(openings['@'])].at(-1) ?? [...word.matchAll(openings['/'])].at(-1)
  if (!opening) return null

  const trigger = opening[0] as TriggerQuery['trigger']
  const typed = word.slice(opening.index + 1)
  const range = { from: to - typed.length - 1, to }
  const filter =
    trigger === '@' && (['file', 'dir'] as const).find(kind => typed.startsWith(AT_PREFIXES[kind]))
  return filter
    ? { trigger, range, filter, searchText: typed.slice(AT_PREFIXES[filter].length) }
    : { trigger, range, filter: 'all', searchText: typed }
}
