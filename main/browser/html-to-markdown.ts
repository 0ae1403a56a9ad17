import { highlightedCodeBlock, strikethrough, taskListItems } from '@joplin/turndown-plugin-gfm'
import TurndownService from 'turndown'
import { raiseDigits } from '../../common/raised-digits'
import { dropNeedlessEscapes, escapeMarkdown } from '../base/escape-markdown'
import { tables } from './tables-to-markdown'

/** These stand for the marks of bold and italic text until the marks of neighbouring elements have been joined. */
const BOLD = '\ufdd1'
const ITALIC = '\ufdd2'
/** Encloses the number of a formula, whose backslashes are no escapes. */
const FORMULA = '\ufdd6'

const options = { headingStyle: 'atx', codeBlockStyle: 'fenced', bulletListMarker: '-' } as const
const standardRules = new TurndownService(options).rules

/** Converts to GitHub-flavoured Markdown: "#" headings, fenced code, "-" list markers and tables. */
export function htmlToMarkdown(html: string): string {
  const converter = new TurndownService(options)
  converter.escape = escapeMarkdown
  converter.use([highlightedCodeBlock, strikethrough, taskListItems, tables, codeBlocks, headingsAndMarks])
  converter.addRule('raisedDigits', {
    filter: ['sup', 'sub'],
    replacement: (content, { nodeName }) => raiseDigits(content, nodeName.toLowerCase()),
  })
  const formulas: string[] = []
  converter.addRule('formula', {
    filter: node => /(^| )katex( |$)/.test(node.className) && !!node.querySelector('annotation'),
    replacement(_, node) {
      const source = node.querySelector('annotation')!.textContent.trim()
      return `${FORMULA}${formulas.push(source) - 1}${FORMULA}`
    },
  })
  const markdown = converter
    .turndown(html)
    .replaceAll(BOLD + BOLD, '')
    .replaceAll(ITALIC + ITALIC, '')
    .replaceAll(BOLD, '**')
    // Between Chinese characters, an underscore would not count as a mark.
    .replaceAll(ITALIC, '*')
  return dropNeedlessEscapes(markdown).replace(
    new RegExp(`${FORMULA}(\\d+)${FORMULA}`, 'g'),
    (_, number) => `$${formulas[number]}$`,
  )
}

/** A Turndown plugin for code whose lines are separate elements, as in articles of WeChat. */
function codeBlocks(converter: TurndownService) {
  converter.addRule('codeBlock', {
    filter: node => node.nodeName === 'PRE' && node.firstChild?.nodeName === 'CODE',
    replacement(content, node, options) {
      const parts = Array.from(node.childNodes).filter(({ nodeName }) => nodeName === 'CODE')
      node.firstChild!.textContent = parts.map(part => codeIn(part).replace(/\n$/, '')).join('\n')
      return standardRules.forNode(node as HTMLElement).replacement!(content, node, options)
    },
  })
}

function codeIn(node: Node): string {
  if (node.nodeName === 'BR') return '\n'
  if (!node.hasChildNodes()) return node.textContent ?? ''
  const code = Array.from(node.childNodes, codeIn).join('')
  return node.nodeName === 'DIV' && !code.endsWith('\n') ? `${code}\n` : code
}

/** A Turndown plugin for headings, links, and bold and italic text that contain line breaks or whole paragraphs. */
function headingsAndMarks(converter: TurndownService) {
  converter.addRule('heading', {
    filter: ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'],
    replacement(content, node, options) {
      const [title, ...paragraphs] = content.trim().split(/\n\s*\n/)
      const line = title.replace(/\s*\n\s*/g, ' ')
      const heading = standardRules.forNode(node).replacement!(line, node, options)
      return [heading.trimEnd(), ...paragraphs, ''].join('\n\n')
    },
  })
  const addMarks = (
    filter: TurndownService.TagName[],
    enclose: (text: string, node: HTMLElement) => string,
  ) =>
    converter.addRule(filter[0], {
      filter,
      replacement(content, node) {
        const text = content.trim()
        const isMarked = node.parentElement?.closest(filter.join())
        // Markdown cannot enclose several paragraphs in one pair of marks.
        if (!text || isMarked || /\n\s*\n/.test(text)) return content
        return content.replace(text, () => enclose(text, node))
      },
    })
  addMarks(['b', 'strong'], text => BOLD + text + BOLD)
  addMarks(['i', 'em'], text => ITALIC + text + ITALIC)
  addMarks(['a'], (text, node) => standardRules.forNode(node).replacement!(text, node, converter.options))
}
