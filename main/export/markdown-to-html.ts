import { readFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import type { Element, Root, RootContent } from 'hast'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import { markdownToSafeHtml } from '../../common/safe-html'
import { assertWithinRoot } from '../../common/within-root'

const MIME_BY_EXT: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
}

/** A word that would make its table wider than the page. */
const LONG_WORD = /[!-~]{30}/

/** Returns sanitized HTML in which the pictures of the knowledge folder are embedded. */
export function markdownToHtml(markdown: string, knowledgeDir: string): string {
  try {
    return markdownToSafeHtml(markdown, tree => adjustElements(tree, knowledgeDir))
  } catch (error) {
    throw new AppError('parse_failed', 'Markdown 解析失败', { error: errorMessage(error) })
  }
}

function adjustElements(parent: Root | Element, knowledgeDir: string) {
  for (const node of parent.children) {
    if (node.type !== 'element') continue
    // Only cells with such words may break them, so that the prices beside them stay whole.
    if (/^t[dh]$/.test(node.tagName) && LONG_WORD.test(textOf(node)))
      node.properties.style = 'overflow-wrap: anywhere'
    // Nobody can open it on paper.
    if (node.tagName === 'details') node.properties.open = true
    const { src } = node.properties
    // The sanitizer removes sources such as "file:", but the conversion to Word fails without the attribute.
    if (node.tagName === 'img')
      node.properties.src = typeof src === 'string' ? resolveSource(src, knowledgeDir) : ''
    adjustElements(node, knowledgeDir)
  }
}

const textOf = (node: Root | RootContent): string =>
  'value' in node ? node.value : 'children' in node ? node.children.map(textOf).join('') : ''

/** A source outside the knowledge folder is emptied. One that cannot be read stays as it is. */
function resolveSource(source: string, knowledgeDir: string): string {
  if (/^(data|https?):/.test(source)) return source
  if (/^[/\\]/.test(source)) return ''
  // The conversion from Markdown percent-encodes Chinese file names.
  for (const decode of [String, decodeURIComponent])
    try {
      const file = assertWithinRoot(knowledgeDir, join(knowledgeDir, decode(source)))
      const type = MIME_BY_EXT[extname(file).toLowerCase()] ?? 'application/octet-stream'
      return `data:${type};base64,${readFileSync(file, 'base64')}`
    } catch (error) {
      if (error instanceof AppError && decode === decodeURIComponent) return ''
    }
  return source
}
