import { memo, useMemo } from 'react'
import Markdown, { type Components, defaultUrlTransform, type Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cn } from '../../kit/cn'
import { remarkAnswer, splitMarkdown } from '../../kit/markdown-parsing'
import { LinkRenderer } from '../files/link-renderer'

const SECTION_LENGTH = 400

const options: Options = {
  // A single tilde marks a range in Chinese, as in "3~5 天".
  remarkPlugins: [[remarkGfm, { singleTilde: false }], remarkAnswer],
  remarkRehypeOptions: { footnoteLabel: '脚注', footnoteBackLabel: '返回正文' },
  // `LinkRenderer` decides which links are safe.
  urlTransform: (url, attribute) => (attribute === 'href' ? url : defaultUrlTransform(url)),
}

// While an answer streams, only its last section changes and is parsed and laid out again.
const Section = memo(({ text, components }: { text: string; components: Components }) => (
  <div className="markdown-section">
    <Markdown {...options} components={components}>
      {text}
    </Markdown>
  </div>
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
      {splitMarkdown(text, SECTION_LENGTH).map((section, index) => (
        <Section key={index} text={section} components={components} />
      ))}
    </div>
  )
})
