// The implicit label for AI-generated content that the national standard GB 45438-2025 asks for.
import { randomUUID } from 'node:crypto'
import { FRONT_MATTER } from '../../common/front-matter'
import { APP_NAME } from '../../common/settings'
import { dottedExtensionOf } from './file-types'

const FRONTMATTER_EXTENSIONS = ['.md', '.markdown', '.mdx']
const BLANK_START = /^\uFEFF?[ \t\r\n]*/

function buildAigcLine(): string {
  const id = randomUUID()
  const label = {
    Label: '1',
    ContentProducer: APP_NAME,
    ProduceID: id,
    ReservedCode1: '',
    ContentPropagator: APP_NAME,
    PropagateID: id,
    ReservedCode2: '',
  }
  return `AIGC: ${JSON.stringify(JSON.stringify({ AIGC: label }))}`
}

/** Splits a text at its front matter. `fields` leaves out an earlier label. */
function extractFrontmatter(content: string) {
  const [blanks] = BLANK_START.exec(content)!
  const found = FRONT_MATTER.exec(content.slice(blanks.length))
  if (!found) {
    const prefix = content.startsWith('\uFEFF') ? '\uFEFF' : ''
    return { prefix, fields: '', rest: `\n\n${content.slice(prefix.length)}` }
  }
  const [whole, block] = found
  const fields = block.split('\n').filter(line => !/^(AIGC|generated_at):/.test(line))
  return {
    prefix: blanks,
    fields: fields.join('\n').trim(),
    rest: content.slice(blanks.length + whole.length),
  }
}

/** Adds the label to the front matter of a Markdown file. Any other content is returned unchanged. */
export function maybeInjectAigcFrontmatter(path: string, content: string): string {
  if (!FRONTMATTER_EXTENSIONS.includes(dottedExtensionOf(path))) return content
  const { prefix, fields, rest } = extractFrontmatter(content)
  const entries = [fields, buildAigcLine(), `generated_at: "${new Date().toISOString()}"`].filter(Boolean)
  return `${prefix}---\n${entries.join('\n')}\n---${rest}`
}
