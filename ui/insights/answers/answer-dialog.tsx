import { Check, Copy } from 'lucide-react'
import type { ReactNode } from 'react'
import { toast } from 'sonner'
import { Dialog, DialogClose, DialogTitle } from '../../kit/dialog'
import { IconButton } from '../../kit/icon-button'
import { ErrorState, Waiting } from '../../kit/placeholders'
import { getPlatformIconSrc } from '../../kit/platform-logos'
import { useCopy } from '../../kit/use-copy'
import { text } from '../../texts'
import { Facts, InsightEmptyState } from '../widgets'

const t = text('workspace')

/** The frame of a stored answer's dialog. Without children it says that there is nothing to show. */
export const AnswerDialog = ({
  loading,
  onRetry,
  onClose,
  children,
}: {
  loading: boolean
  /** Set when the answer failed to load. */
  onRetry?(): void
  onClose: () => void
  children: ReactNode
}) => (
  <Dialog open onClose={onClose} className="h-180 max-w-270">
    <DialogTitle className="sr-only">{t('bi.detail.title')}</DialogTitle>
    <div data-autofocus tabIndex={-1} className="relative flex min-h-0 flex-1 flex-col outline-none">
      {loading ? (
        <Waiting text={t('bi.loading')} />
      ) : (
        children || (onRetry ? <LoadFailure onRetry={onRetry} /> : <NoContent />)
      )}
      {/* An answer brings its own close button in its header. */}
      {(loading || !children) && <DialogClose />}
    </div>
  </Dialog>
)

const LoadFailure = ({ onRetry }: { onRetry(): void }) => (
  <div className="m-auto">
    <ErrorState title={t('bi.detail.noContent')} hint="回答加载失败" onRetry={onRetry} />
  </div>
)

export const NoContent = () => <InsightEmptyState title={t('bi.detail.noContent')} />

export function AnswerHeader({
  platform,
  facts,
  children,
}: {
  /** Its display name. */
  platform: string
  facts: ReactNode[]
  /** Buttons before the close button. */
  children: ReactNode
}) {
  const icon = getPlatformIconSrc(platform)
  const name = platform && (
    <span className="flex items-center gap-2 text-body font-semibold text-foreground">
      {icon && <img src={icon} alt="" className="size-5" />}
      {platform}
    </span>
  )
  return (
    <header className="flex h-14 shrink-0 items-center gap-1 border-b border-border pr-4 pl-6">
      <Facts facts={[name, ...facts]} className="mr-auto" />
      {children}
      <DialogClose className="static" />
    </header>
  )
}

/** The answer and, beside or below it, the sources. Each scrolls by itself. */
export const AnswerPanes = ({ sources, children }: { sources: ReactNode; children: ReactNode }) => (
  <div className="flex min-h-0 flex-1 flex-col md:flex-row">
    <article className="min-h-0 min-w-0 flex-1 space-y-4 overflow-y-auto px-6 py-5 -outline-offset-2">
      {children}
    </article>
    {sources}
  </div>
)

export const QuestionBubble = ({ children }: { children: ReactNode }) => (
  <p className="ml-auto w-fit max-w-4/5 rounded-sheet bg-elevated px-3.5 py-2 wrap-anywhere">{children}</p>
)

export function CopyAnswerButton({ answer, onCopied }: { answer: string; onCopied: () => void }) {
  const { copied, copy } = useCopy()

  async function copyAnswer() {
    if (!(await copy(answer))) return void toast.error(t('bi.detail.copyFailed'))
    toast.success(t('bi.detail.copySuccess'))
    onCopied()
  }
  return (
    <IconButton label={t('bi.detail.copyAnswer')} onClick={copyAnswer}>
      {copied ? <Check className="size-4 text-success" /> : <Copy className="size-4" />}
    </IconButton>
  )
}
