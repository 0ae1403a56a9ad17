const MAX_TASK_TITLE_LENGTH = 15
const MAX_MARKDOWN_TITLE_LENGTH = 10
const MAX_CONVERSATION_TITLE_LENGTH = 30

/** A short title for a sub-agent's section, from the description of its task. */
export function extractTaskTitle(content: unknown): string {
  if (typeof content !== 'string') return ''
  const line =
    content
      .split(/\r?\n/)
      .find(line => line.trim())
      ?.trim() ?? ''
  if (!line.startsWith('#')) return line.slice(0, MAX_TASK_TITLE_LENGTH).trim()
  const heading = line.replace(/^#+\s*/, '')
  const firstWord = heading.split(' ')[0]
  return (
    firstWord.length <= MAX_MARKDOWN_TITLE_LENGTH ? firstWord : heading.slice(0, MAX_MARKDOWN_TITLE_LENGTH)
  ).trim()
}

/** A title for a conversation from its first message, or from the file attached to it. */
export function extractTitle(content: string): string {
  const words = content
    .replace(/<attachment\b[^>]*>[\s\S]*?<\/attachment>/g, '')
    .replace(/<([\w-]+)>[\s\S]*?<\/[\w-]+>/g, '')
    .trim()
  const attached = /<attachment\b[^>]*\spath="([^"]*)"/.exec(content)?.[1]
  const title = words ? words.replace(/\s+/g, ' ') : (attached?.split('/').pop() ?? '')
  return title.slice(0, MAX_CONVERSATION_TITLE_LENGTH)
}
