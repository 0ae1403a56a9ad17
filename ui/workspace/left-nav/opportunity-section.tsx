import { ChevronRight, CircleAlert, ShieldAlert, TrendingUp } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { Opportunity } from '../../../common/schemas/opportunities'
import { cn } from '../../kit/cn'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { sortOpportunityRisks } from '../opportunities'
import type { NavContent } from './left-nav'
import { OpportunityRiskNavItem } from './opportunity-item'
import { rowStyles } from './row'

const t = text('common')

const OPP_RISK_DISPLAY_LIMIT = 5

export const OPPORTUNITY_ICONS = { opportunity: TrendingUp, risk: ShieldAlert }

const TEXTS = {
  opportunity: { label: t('opportunities'), empty: t('noOpportunities') },
  risk: { label: t('risks'), empty: t('noRisks') },
}

/** The most urgent open opportunities, or risks, under a header that folds them away. */
export function OpportunitySection({
  type,
  opportunities,
  chats,
  activeChatId,
  isInitializing,
  isCreatingChat,
  onRetryOpportunities,
  actions,
}: NavContent & { type: Opportunity['type'] }) {
  const items = useMemo(
    () =>
      sortOpportunityRisks(
        opportunities.filter(item => item.type === type && ['new', 'in_progress'].includes(item.status)),
      ).slice(0, OPP_RISK_DISPLAY_LIMIT),
    [opportunities, type],
  )
  const [isOpen, setIsOpen] = useState(items.some(item => item.status === 'in_progress'))
  const Icon = OPPORTUNITY_ICONS[type]
  return (
    <section className="flex min-h-7 flex-col">
      <button
        type="button"
        data-tour="opportunities"
        aria-expanded={isOpen}
        onClick={() => {
          tracker.track('workspace_opp_risk_toggle', { type, expanded: !isOpen })
          setIsOpen(!isOpen)
        }}
        className={cn(rowStyles, 'h-7 gap-1.5 text-caption text-muted-foreground')}
      >
        <Icon aria-hidden />
        {TEXTS[type].label}
        {items.length > 0 && (
          <span className="size-4 rounded-full bg-foreground/8 text-center text-count text-secondary-foreground">
            {items.length}
          </span>
        )}
        {onRetryOpportunities && <CircleAlert aria-label="加载失败" className="text-destructive" />}
        <ChevronRight aria-hidden className={cn('ml-auto transition-transform', isOpen && 'rotate-90')} />
      </button>
      {isOpen && (
        <ul aria-label={TEXTS[type].label} className="mb-2 max-h-50 overflow-y-auto">
          {items.map(item => (
            <OpportunityRiskNavItem
              key={item.id}
              item={item}
              isActive={!!item.chat_id && item.chat_id === activeChatId}
              hasActiveChat={!!item.chat_id && chats.some(chat => chat.threadId === item.chat_id)}
              isInitializing={isInitializing}
              isCreatingChat={isCreatingChat}
              actions={actions}
            />
          ))}
          {items.length === 0 && (
            <li className="py-1 pl-7.5 text-body-sm text-muted-foreground">
              {onRetryOpportunities ? (
                <>
                  加载失败，
                  <button
                    type="button"
                    className="text-primary hover:underline"
                    onClick={() => onRetryOpportunities()}
                  >
                    重新加载
                  </button>
                </>
              ) : (
                TEXTS[type].empty
              )}
            </li>
          )}
        </ul>
      )}
    </section>
  )
}
