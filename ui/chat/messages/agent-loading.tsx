import { text } from '../../texts'

const t = text('workspace')

/** Shows that the agent's reply has not begun yet. */
export const AgentLoading = () => (
  <div role="status" className="flex h-7 items-center gap-0.75 text-body-sm text-muted-foreground">
    <span className="mr-0.5">{t('thinkingProgress')}</span>
    {[0, 120, 240].map(delay => (
      <span
        key={delay}
        className="mt-1.5 size-0.75 animate-[hop_1s_ease-in-out_infinite] rounded-full bg-current"
        style={{ animationDelay: `${delay}ms` }}
      />
    ))}
  </div>
)
