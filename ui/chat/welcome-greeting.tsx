import { Sparkles } from 'lucide-react'
import { Badge } from '../kit/badge'
import { Button } from '../kit/button'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { currentBrandId } from './chat-usage'
import { CHAT_SUGGESTIONS } from './suggestions'

const t = text('workspace')

/** Fills an empty conversation and offers the quick commands. */
export const WelcomeGreeting = ({ onSend }: { onSend?(text: string): void }) => (
  <div className="mx-auto my-auto w-full max-w-110 pb-4">
    <h2 className="text-heading @xs:text-display-sm">
      <Sparkles className="mr-2 inline size-[1em] align-[-0.12em] text-primary" />
      {t('welcomeTitle')}
      <Badge tone="primary" className="ml-1.5 align-[0.15em] font-normal">
        {t('beta')}
      </Badge>
    </h2>
    <p className="mt-3 text-pretty text-secondary-foreground">{t('welcomeDesc')}</p>
    <div className="mt-5 flex flex-wrap gap-2">
      {CHAT_SUGGESTIONS.map(({ key, Icon, label, prompt }) => (
        <Button
          key={key}
          variant="outline"
          size="sm"
          className="text-body-sm font-normal"
          disabled={!onSend}
          onClick={() => {
            tracker.track('workspace_chat_suggestion_click', {
              brand_id: currentBrandId(),
              suggestion_key: key,
            })
            onSend?.(prompt)
          }}
        >
          <Icon className="text-muted-foreground" />
          {label}
        </Button>
      ))}
    </div>
  </div>
)
