import { AppError } from '../../common/app-error'

/** Entry script of the publishing server below the resources folder of a packaged application. */
export const MCP_SERVER_ENTRY_PROD = 'publish-server/dist/velmora-entry.js'
/** The same script below the application folder of an unpackaged run. */
export const MCP_SERVER_ENTRY_DEV = 'out/publish-server/velmora-entry.js'

export const PUBLISH_TIMEOUT_MS = 5 * 60 * 1000

/** Types of the local images that an article's text may carry inside itself, by lower-case file extension. */
export const IMAGE_MIME_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.bmp': 'image/bmp',
}

interface ToolResult {
  content?: readonly { text?: string }[]
}

export function extractText({ content = [] }: ToolResult): string {
  return content.map(({ text = '' }) => text).join('\n')
}

/** The value that a tool answered; a reply that is not JSON is taken as plain text. */
export function extractJson(result: ToolResult): unknown {
  const text = extractText(result)
  if (!text) return null
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** Tells a front matter from ordinary text between two rules: one of its lines names a key. */
export function looksLikeFrontMatter(block: string): boolean {
  return block.split('\n').some(line => /^\s*[a-z_][\w.-]*\s*:/i.test(line))
}

export function validatePlatformCode(code: unknown): asserts code is string {
  if (typeof code !== 'string' || !code) throw new AppError('validation', '平台 code 无效')
}
