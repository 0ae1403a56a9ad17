import { decodePath } from '../../common/decode-path'
import { extensionOf, getSystemFileDisplayName } from '../../common/knowledge'
import { readKnowledgePath } from '../../common/knowledge-path'
import { splitLineRange } from './files/file-paths'

type InlineSegment =
  | { type: 'text'; content: string }
  | {
      type: 'attachment'
      name: string
      /** As written in the tag: encoded, with its line range. */
      path: string
      displayPath: string
      isDirectory: boolean
      /** What the tag encloses: a label, or the text of a passage. */
      content: string
    }

/** Writes the tag that stands for a file, folder or passage in a message. The path must be encoded already. */
export const formatAttachmentTag = (path: string, content: string) =>
  `<attachment path="${path}">${content.replace(/<\/(attachment>)/gi, '</ $1')}</attachment>`

/** Splits a message of the user into its text and its attachments. */
export const parseInlineAttachments = (text: string): InlineSegment[] =>
  text
    .split(/(<attachment\s+path="[^"]*">.*?<\/attachment>)/s)
    .map((part, index) => (index % 2 ? readAttachment(part) : { type: 'text', content: part }))

function readAttachment(tag: string): InlineSegment {
  const [, path, content] = /"([^"]*)">(.*)<\/attachment>$/s.exec(tag)!
  const { file, lines } = splitLineRange(path)
  const displayPath = decodePath(file)
  const systemName = getSystemFileDisplayName(readKnowledgePath(displayPath))
  const name = systemName
    ? `${systemName}.${extensionOf(displayPath)}`
    : displayPath.split('/').pop() || '未命名.md'
  return {
    type: 'attachment',
    name: name + lines,
    path,
    displayPath,
    isDirectory: !/\.\w+$/.test(displayPath),
    content,
  }
}
