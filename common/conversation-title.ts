import { decodePath } from './decode-path'
import { sliceText } from './slice-text'

export const MAX_TITLE_LENGTH = 30

/** Returns a title for a conversation from its first message, or from the name of the file attached to it. */
export function extractTitle(content: string): string {
  const words = content
    .replace(/<attachment\b[^>]*>[\s\S]*?<\/attachment>/gi, '')
    .replace(/<[\w-]+(\s[^>]*)?>[\s\S]*?<\/[\w-]+>/g, '')
    .trim()
  const attached = /<attachment\b[^>]*\spath="([^"]*)"/i.exec(content)?.[1]
  const title = words ? words.replace(/\s+/g, ' ') : decodePath(attached?.split('/').pop() ?? '')
  return sliceText(title, 0, MAX_TITLE_LENGTH)
}
