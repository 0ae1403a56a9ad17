import { memo, useMemo } from 'react'
import Markdown, { type Components, defaultUrlTransform, type Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cn } from '../../kit/cn'
import { remarkChineseStrong } from '../../kit/remark-chinese-strong'
import { LinkRenderer } from '../files/link-renderer'
import { splitIntoSections } from './markdown-sections'

const options: Options = {
  // A single tilde marks a range in Chinese, as in "3~5 天".
  remarkPlugins: [[remarkGfm, { singleTilde: false }], remarkChineseStrong],
  remarkRehypeOptions: { footnoteLabel: '脚注', footnoteBackLabel: '返回正文' },
  // `LinkRenderer` decides which links are safe.
  urlTransform: (url, attribute) => (attribute === 'href' ? url : defaultUrlTransform(url)),
}

const Section = memo(({ text, components }: { text: string; components: Components }) => (
  <Markdown {...options} components={components}>
    {text}
  </Markdown>
))

/** Renders a text of the agent. Raw HTML in it shows as text. */
export const ChatMarkdown = memo(function ChatMarkdown({
  text,
  messageId,
  activeChatId,
  className,
}: {
  text: string
  messageId?: string
  activeChatId?: string | null
  className?: string
}) {
  const components = useMemo(
    (): Components => ({
      a: ({ node: _, ...props }) => (
        <LinkRenderer {...props} messageId={messageId} activeChatId={activeChatId} />
      ),
      table: ({ children }) => (
        <div className="markdown-table">
          <table>{children}</table>
        </div>
      ),
    }),
    [messageId, activeChatId],
  )
  return (
    <div className={cn('markdown', className)}>
      {splitIntoSections(text).map((section, index) => (
        <Section key={index} text={section} components={components} />
      ))}
    </div>
  )
})
