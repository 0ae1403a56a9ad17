import type { Root } from 'hast'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize, { defaultSchema } from 'rehype-sanitize'
import rehypeStringify from 'rehype-stringify'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'
import { remarkChineseBold, remarkLineBreaks } from './markdown-tree'

const sanitizeSchema = {
  ...defaultSchema,
  // Footnote ids have the prefix already; a second one would break their links.
  clobberPrefix: '',
  strip: ['script', 'style'],
  attributes: { ...defaultSchema.attributes, code: ['className'] },
  protocols: { ...defaultSchema.protocols, src: ['data', 'http', 'https'] },
}

/** Renders untrusted Markdown as sanitized HTML. `adjust` may change the tree after it was sanitized. */
export function markdownToSafeHtml(markdown: string, adjust: (tree: Root) => void = () => {}): string {
  return unified()
    .use(remarkParse)
    .use(remarkGfm, { singleTilde: false })
    .use(remarkChineseBold)
    .use(remarkLineBreaks)
    .use(remarkRehype, { allowDangerousHtml: true, footnoteLabel: '脚注' })
    .use(rehypeRaw)
    .use(rehypeSanitize, sanitizeSchema)
    .use(() => adjust)
    .use(rehypeStringify)
    .processSync(markdown)
    .toString()
}
