import { Check, Trash2 } from 'lucide-react'
import { memo } from 'react'
import type { Opportunity } from '../../../common/schemas/opportunities'
import type { TrackingEvent } from '../../../common/usage-events'
import { Badge, type Tone } from '../../kit/badge'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover'
import { useHoverCard } from '../../kit/use-hover-card'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import type { WorkspaceActions } from '../workspace-actions'
import { RowAction, RowActions, rowStyles } from './row'

const t = text('common')

const OPEN_DELAY_MS = 500
const CLOSE_DELAY_MS = 150

const STATUS_BADGE_COLORS: Record<Opportunity['status'], string> = {
  new: 'bg-border-strong',
  in_progress: 'bg-primary',
  completed: 'bg-success',
  dismissed: 'bg-border',
}

/** The badges of types, priorities and impacts. Any other value shows as it is, in grey. */
const BADGES: Record<string, [label: string, tone: Tone]> = {
  opportunity: [t('opportunity'), 'primary'],
  risk: [t('risk'), 'destructive'],
  P0: [t('priorityP0'), 'destructive'],
  P1: [t('priorityP1'), 'warning'],
  P2: [t('priorityP2'), 'info'],
  P3: [t('priorityP3'), 'neutral'],
  high: [t('impactHigh'), 'destructive'],
  medium: [t('impactMedium'), 'warning'],
  low: [t('impactLow'), 'success'],
}

interface Props {
  item: Opportunity
  /** The item's conversation is the one in view. */
  isActive: boolean
  /** The item's conversation still exists. */
  hasActiveChat: boolean
  isInitializing: boolean
  isCreatingChat: boolean
  actions: WorkspaceActions
}

/** One line of the navigation, with a card of details that opens on hover or click. */
export const OpportunityRiskNavItem = memo(function OpportunityRiskNavItem(props: Props) {
  const { item, isActive, isInitializing, isCreatingChat, actions } = props
  const { id, type, status } = item
  const card = useHoverCard(OPEN_DELAY_MS, CLOSE_DELAY_MS)
  const isBusy = isInitializing || isCreatingChat

  const tracked = (event: TrackingEvent, action: (id: string) => unknown) => () => {
    card.close()
    tracker.track(event, { id, type, status })
    action(id)
  }

  return (
    <Popover {...card.root}>
      <li className="group relative" {...card.hover}>
        <PopoverTrigger
          render={
            <button
              type="button"
              aria-current={isActive}
              disabled={isBusy}
              {...card.trigger}
              className={cn(rowStyles, 'h-7 gap-2.5 pl-3.5 group-hover:pr-14 group-has-focus-visible:pr-14')}
            >
              <span className={cn('size-1.5 shrink-0 rounded-full', STATUS_BADGE_COLORS[status])} />
              <span className="truncate">{item.title}</span>
            </button>
          }
        />
        {!isInitializing && (
          <RowActions>
            {status === 'in_progress' && (
              <RowAction
                icon={Check}
                label={t('done')}
                onClick={tracked('workspace_opp_risk_complete', actions.completeOpportunity)}
              />
            )}
            <RowAction
              icon={Trash2}
              label={t('delete')}
              destructive
              onClick={tracked('workspace_opp_risk_delete', actions.deleteOpportunity)}
            />
          </RowActions>
        )}
      </li>
      <PopoverContent
        side="right"
        sideOffset={12}
        aria-label={item.title}
        {...card.content}
        className="flex max-h-(--radix-popover-content-available-height) w-80 flex-col gap-3 p-4"
      >
        <Details {...item} />
        <Button
          disabled={isBusy || isActive}
          onClick={tracked('workspace_opp_risk_click', actions.followUpOpportunity)}
        >
          {followUpLabel(props)}
        </Button>
      </PopoverContent>
    </Popover>
  )
})

function followUpLabel({ item, hasActiveChat, isActive }: Props) {
  const isOpportunity = item.type === 'opportunity'
  if (!hasActiveChat) return t(isOpportunity ? 'followOpportunity' : 'followRisk')
  return isActive ? t('alreadyInChat') : t(isOpportunity ? 'viewFollowUp' : 'viewProcess')
}

const Details = ({ type, priority, impact, title, description, scene, problem_type }: Opportunity) => (
  <>
    <div className="flex gap-1">
      <ValueBadge value={type} className="mr-auto" />
      {priority && <ValueBadge value={priority} />}
      {impact && <ValueBadge value={impact} />}
    </div>
    <div className="grid min-h-0 grid-cols-2 gap-3 overflow-y-auto wrap-anywhere">
      <h3 className="col-span-2 text-body font-semibold">{title}</h3>
      {description && (
        <div className="col-span-2">
          <p className="text-caption text-muted-foreground">{t('description')}</p>
          <p className="whitespace-pre-wrap text-secondary-foreground">{description}</p>
        </div>
      )}
      {scene && <Fact label={t('scene')} value={scene} />}
      {problem_type && <Fact label={t('problemType')} value={problem_type} />}
    </div>
  </>
)

function ValueBadge({ value, className }: { value: string; className?: string }) {
  const [label, tone] = BADGES[value] ?? [value, 'neutral']
  return (
    <Badge tone={tone} className={className}>
      {label}
    </Badge>
  )
}

const Fact = ({ label, value }: { label: string; value: string }) => (
  <div>
    <p className="text-caption text-muted-foreground">{label}</p>
    <p title={value} className="truncate">
      {value}
    </p>
  </div>
)
