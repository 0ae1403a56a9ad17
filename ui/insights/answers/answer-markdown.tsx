import { memo, useMemo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cn } from '../../kit/cn'
import { remarkAnswer, splitMarkdown } from '../../kit/markdown-parsing'
import { useGrowingCount } from '../../kit/use-growing-count'
import { BRAND_MARK_STYLES, useBrandNamePattern } from './brand-names'
import { toWebAddress } from './markdown-text'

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
  const shownCount = useGrowingCount(chunks.length, { first: 1, step: 12 })
  return (
    <div className={cn('markdown', chunks.length > 1 && '*:[content-visibility:auto]', className)}>
      {chunks.slice(0, shownCount).map((chunk, index) => (
        <Chunk key={index} markdown={chunk} brandNames={brandNames} />
      ))}
    </div>
  )
}

const Chunk = memo(({ markdown, brandNames }: { markdown: string; brandNames: RegExp | undefined }) => (
  <div className="markdown-section">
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
  </div>
))
