import { decodePath } from './decode-path'
import { sliceText } from './slice-text'

export const MAX_TITLE_LENGTH = 30
/** A long text with many unclosed tags would take minutes. */
const MAX_SEARCHED_LENGTH = 10_000

/** Returns a title for a conversation from its first message, or from the name of the file attached to it. */
export function extractTitle(content: string): string {
  const words = content
    .replace(/<attachment\b[^>]*>[\s\S]*?<\/attachment>/gi, '')
    .slice(0, MAX_SEARCHED_LENGTH)
    .replace(/<[\w-]+(\s[^>]*)?>[\s\S]*?<\/[\w-]+>/g, '')
    .trim()
  const attached = /<attachment\b[^>]*\spath="([^"]*)"/i.exec(content)?.[1]
  const title = words ? words.replace(/\s+/g, ' ') : decodePath(attached?.split('/').pop() ?? '')
  return sliceText(title, 0, MAX_TITLE_LENGTH)
}
