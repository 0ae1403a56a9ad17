import { sliceText } from '../../common/slice-text'

export { extractTitle } from '../../common/conversation-title'

const MAX_TASK_TITLE_LENGTH = 15
const MAX_MARKDOWN_TITLE_LENGTH = 10

/** Derives a short title for a sub-agent's section from the description of its task. */
export function extractTaskTitle(content: unknown): string {
  if (typeof content !== 'string') return ''
  const line =
    content
      .split(/\r?\n/)
      .find(line => line.trim())
      ?.trim() ?? ''
  if (!line.startsWith('#')) return sliceText(line, 0, MAX_TASK_TITLE_LENGTH).trim()
  const heading = line.replace(/^#+\s*/, '')
  const firstWord = heading.split(' ')[0]
  return (
    firstWord.length <= MAX_MARKDOWN_TITLE_LENGTH
      ? firstWord
      : sliceText(heading, 0, MAX_MARKDOWN_TITLE_LENGTH)
  ).trim()
}
