import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { ADDRESS, remarkChineseBold } from '../../common/markdown-tree'
import { DEEP_NESTING, splitBetweenBlocks } from '../../common/split-markdown'

/**
 * Signs that may format a text or begin a block. The number of a list item is missing, because it looks the same in a
 * list, and people search for "1. 安装".
 */
const SIGNS = new RegExp(
  [
    /[`[\]]/,
    // Between letters, these are plain text.
    /(?<![a-z\d])\*|\*(?![a-z\d])/,
    /(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/u,
    /~(?=~)/,
    /<(?=[a-z/!?])/,
    /&(?=#?\w+;)/,
    /\\(?=[!-/:-@[-`{-~])/,
    // The editor would show the text between two dollar signs as a formula.
    /\$(?![\s\d])(?=[^$]+(?<!\s)\$(?!\d))/,
    /^[#>+=-]/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'giu',
)

/** Escapes whatever could be read as Markdown in one line of text. */
export const escapeMarkdown = (line: string) =>
  line
    .split(ADDRESS)
    .map((part, index) => (index % 2 ? part : part.replace(SIGNS, '\\$&')))
    .join('')

/** A vertical line needs its escape in every table, and this parser does not know formulas. */
const ESCAPES = /\\([!-#%-/:-@[-`{}~])/g

const reader = unified()
  .use(remarkParse)
  .use(remarkGfm, { singleTilde: false })
  .use(remarkChineseBold)
  .freeze()
const describe = (markdown: string) =>
  JSON.stringify(reader.parse(markdown), (key, value) => (key === 'position' ? undefined : value))

/**
 * Leaves out the escapes without which the Markdown reads the same. The searches look at the Markdown itself, where
 * nobody expects them.
 */
export const dropNeedlessEscapes = (markdown: string) =>
  splitBetweenBlocks(markdown, 0).map(dropFromBlock).join('').slice(0, -1)

/** A longer block keeps its escapes, because reading it several times would take seconds. */
const LONGEST_BLOCK = 50_000

function dropFromBlock(block: string) {
  const escapes = new Set(block.match(ESCAPES))
  if (!escapes.size || block.length > LONGEST_BLOCK || block.search(DEEP_NESTING) >= 0) return block
  const right = describe(block)
  const isRight = (shorter: string) => shorter.search(DEEP_NESTING) < 0 && describe(shorter) === right
  const plain = block.replace(ESCAPES, '$1')
  if (isRight(plain)) return plain
  return [...escapes].reduce((shortest, sign) => {
    const shorter = shortest.replaceAll(sign, sign[1])
    return isRight(shorter) ? shorter : shortest
  }, block)
}

/** Returns Markdown that reads as the text. */
export const textToMarkdown = (text: string) =>
  dropNeedlessEscapes(text.split('\n').map(escapeMarkdown).join('\n'))
