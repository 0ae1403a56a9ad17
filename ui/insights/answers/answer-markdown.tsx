import { memo, useDeferredValue, useMemo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cn } from '../../kit/cn'
import { BRAND_MARK_STYLES, useBrandNamePattern } from './brand-names'
import { remarkAnswer, splitMarkdown, toWebAddress } from './markdown-text'

const styles = [
  'space-y-3 leading-6 wrap-anywhere',
  '[&_:is(h1,h2)]:text-heading [&_:is(h1,h2,h3,h4,h5,h6,strong,th)]:font-semibold [&>:is(h1,h2,h3):not(:first-child)]:mt-5',
  '[&_:is(ul,ol)]:space-y-1 [&_:is(ul,ol)]:pl-6 [&_ol]:list-decimal [&_ul]:list-disc [&_li]:marker:text-muted-foreground',
  '[&_blockquote]:border-l-2 [&_blockquote]:border-border [&_blockquote]:pl-3 [&_blockquote]:text-secondary-foreground',
  '[&_code]:rounded-[4px] [&_code]:bg-elevated [&_code]:px-1 [&_code]:text-caption [&_pre_code]:px-0',
  '[&_pre]:overflow-x-auto [&_pre]:rounded-control [&_pre]:bg-elevated [&_pre]:p-3',
  '[&_:is(th,td)]:min-w-20 [&_:is(th,td)]:border [&_:is(th,td,hr)]:border-border [&_:is(th,td)]:px-2.5 [&_:is(th,td)]:py-1.5',
]

const SKIP_OFFSCREEN_LAYOUT = '*:[contain-intrinsic-block-size:auto_48px] *:[content-visibility:auto]'

const components: Components = {
  a: ({ href, children }) =>
    href ? (
      <a href={href} target="_blank" rel="noopener noreferrer" className="text-primary hover:underline">
        {children}
      </a>
    ) : (
      children
    ),
  img: ({ src, alt }) =>
    src ? <img src={src} alt={alt} loading="lazy" referrerPolicy="no-referrer" /> : alt,
  mark: ({ children }) => <mark className={BRAND_MARK_STYLES}>{children}</mark>,
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table className="w-full border-collapse text-left text-body-sm">{children}</table>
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
    <div className={cn(styles, chunks.length > 1 && SKIP_OFFSCREEN_LAYOUT, className)}>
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
