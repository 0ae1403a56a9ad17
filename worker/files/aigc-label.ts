// The implicit label for AI-generated content that the national standard GB 45438-2025 asks for.
import { randomUUID } from 'node:crypto'
import { APP_NAME } from '../../common/settings'
import { dottedExtensionOf } from './file-types'

const FRONTMATTER_EXTENSIONS = ['.md', '.markdown', '.mdx']
const FRONTMATTER = /^(\uFEFF?[ \t\r\n]*)---\r?\n([\s\S]*?)\r?\n---(?:\r?\n|$)/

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
  const found = FRONTMATTER.exec(content)
  if (!found) {
    const prefix = content.startsWith('\uFEFF') ? '\uFEFF' : ''
    return { prefix, fields: '', body: content.slice(prefix.length), hasFrontmatter: false }
  }
  const [whole, prefix, block] = found
  const fields = block.split('\n').filter(line => !/^(AIGC|generated_at):/.test(line))
  return { prefix, fields: fields.join('\n').trim(), body: content.slice(whole.length), hasFrontmatter: true }
}

/** Adds the label to the front matter of a Markdown file. Any other content is returned unchanged. */
export function maybeInjectAigcFrontmatter(path: string, content: string): string {
  if (!FRONTMATTER_EXTENSIONS.includes(dottedExtensionOf(path))) return content
  const { prefix, fields, body, hasFrontmatter } = extractFrontmatter(content)
  const entries = [fields, buildAigcLine(), `generated_at: "${new Date().toISOString()}"`].filter(Boolean)
  return `${prefix}---\n${entries.join('\n')}\n---\n${hasFrontmatter ? '' : '\n'}${body}`
}
