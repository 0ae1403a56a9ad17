import { memo, useDeferredValue, useMemo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cn } from '../../kit/cn'
import { remarkAnswer, splitMarkdown } from '../../kit/markdown-parsing'
import { BRAND_MARK_STYLES, useBrandNamePattern } from './brand-names'
import { toWebAddress } from './markdown-text'

const SKIP_OFFSCREEN_LAYOUT = '*:[contain-intrinsic-block-size:auto_48px] *:[content-visibility:auto]'

const components: Components = {
  a: ({ href, children }) =>
    href ? (
      <a href={href} target="_blank" rel="noopener noreferrer">
        {children}
      </a>
    ) : (
      children
    ),
  img: ({ src, alt }) =>
    src ? <img src={src} alt={alt} loading="lazy" referrerPolicy="no-referrer" /> : alt,
  mark: ({ children }) => <mark className={BRAND_MARK_STYLES}>{children}</mark>,
  table: ({ children }) => (
    <div className="markdown-table">
      <table>{children}</table>
    </div>
  ),
}

/** Renders text from AI platforms and web sites. It is untrusted: HTML stays text and only web addresses are used. */
export function AnswerMarkdown({ markdown, className }: { markdown: string; className?: string }) {
  const brandNames = useBrandNamePattern()
  const chunks = useMemo(() => splitMarkdown(markdown), [markdown])
  // The first chunk shows at once; React parses the others in the background without blocking input.
  const shownCount = useDeferredValue(chunks.length, 1)
  return (
    <div className={cn('markdown', chunks.length > 1 && SKIP_OFFSCREEN_LAYOUT, className)}>
      {chunks.slice(0, shownCount).map((chunk, index) => (
        <Chunk key={index} markdown={chunk} brandNames={brandNames} />
      ))}
    </div>
  )
}

const Chunk = memo(({ markdown, brandNames }: { markdown: string; brandNames: RegExp | undefined }) => (
  <Markdown
    // A single tilde is a range in Chinese text, as in "300~500 元".
    remarkPlugins={[
      [remarkGfm, { singleTilde: false }],
      [remarkAnswer, brandNames],
    ]}
    urlTransform={toWebAddress}
    components={components}
  >
    {markdown}
  </Markdown>
))
