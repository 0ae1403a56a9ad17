import { memo, useMemo, useState } from 'react'
import Markdown, { type Components, defaultUrlTransform, type Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cn } from '../../kit/cn'
import { remarkAnswer, splitMarkdown } from '../../kit/markdown-parsing'
import { useGrowingCount } from '../../kit/use-growing-count'
import { LinkRenderer } from '../files/link-renderer'
import { ChatPicture } from './chat-picture'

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
      img: ({ src, alt }) => <ChatPicture src={src} alt={alt} />,
      table: ({ children }) => (
        <div className="markdown-table">
          <table>{children}</table>
        </div>
      ),
    }),
    [messageId, activeChatId],
  )
  const sections = useMemo(() => splitMarkdown(text), [text])
  // A conversation opens at its end, so a long text appears from its last section backwards.
  const [initialCount] = useState(sections.length)
  const first = initialCount - useGrowingCount(initialCount, { first: 6, step: 12 })
  return (
    <div className={cn('markdown', className)}>
      {sections.slice(first).map((section, index) => (
        <Section key={first + index} text={section} components={components} />
      ))}
    </div>
  )
})
