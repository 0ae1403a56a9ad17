import { PanelLeftClose, SquarePen } from 'lucide-react'
import { memo } from 'react'
import type { ChatIndexEntry } from '../../../common/chat-index'
import type { Brand } from '../../../common/schemas/brands'
import type { Opportunity } from '../../../common/schemas/opportunities'
import { cn } from '../../kit/cn'
import { IconButton } from '../../kit/icon-button'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useClosing } from '../panes/use-closing'
import type { WorkspaceActions } from '../workspace-actions'
import { AccountMenu } from './account-menu'
import { BrandSelector } from './brand-selector'
import { ChatList } from './chat-list'
import { OpportunitySection } from './opportunity-section'
import { rowStyles } from './row'

const t = text('common')

/** What the lists of the navigation show. */
export interface NavContent {
  chats: ChatIndexEntry[]
  opportunities: Opportunity[]
  activeChatId: string | null
  runningChatIds: ReadonlySet<string>
  /** The lists have not arrived yet. */
  isLoading: boolean
  /** Set when the list of conversations failed to load. */
  onRetryChats?(): void
  /** Set when the opportunities and risks failed to load. */
  onRetryOpportunities?(): void
  isInitializing: boolean
  /** A new brand's files are still coming in, which can take minutes. Other brands stay within reach. */
  isImporting: boolean
  isCreatingChat: boolean
  actions: WorkspaceActions
}

export const LeftNav = memo(function LeftNav({
  brand,
  onToggleCollapse,
  ...content
}: NavContent & { brand: Brand; onToggleCollapse(): void }) {
  const { activeChatId, isLoading, isInitializing, isImporting, isCreatingChat, actions } = content
  const { isClosing, close } = useClosing('left', onToggleCollapse)
  return (
    <nav
      aria-label={t('navigation')}
      data-state={isClosing ? 'closed' : 'open'}
      className="motion-pane @container flex h-full flex-col select-none [--pane-slide:-16px]"
    >
      {/* On macOS the window's own buttons lie over the left end of this strip. */}
      <div className="flex h-10.5 shrink-0 items-center justify-end pr-2">
        <IconButton label="收起侧边栏" className="window-no-drag hover:bg-foreground/5" onClick={close}>
          <PanelLeftClose className="size-4" />
        </IconButton>
      </div>
      <div className="window-no-drag flex min-h-0 flex-1 flex-col px-0.5">
        <BrandSelector current={brand} disabled={isInitializing && !isImporting} actions={actions} />
        <button
          type="button"
          aria-current={activeChatId === null && !isLoading && !isInitializing}
          disabled={isInitializing || isCreatingChat}
          onClick={() => {
            tracker.track('workspace_chat_create_click')
            void actions.selectChat(null)
          }}
          className={cn(rowStyles, 'mt-1.5 mb-2 h-9 text-body text-foreground [&>svg]:size-4')}
        >
          <SquarePen aria-hidden />
          {t('newChat')}
        </button>
        <OpportunitySection type="opportunity" {...content} />
        <OpportunitySection type="risk" {...content} />
        <ChatList key={content.chats[0]?.brandId} {...content} />
        <AccountMenu
          disabled={isInitializing && !isImporting}
          onSettingsClick={actions.openSettings}
          maySignOut={actions.maySignOut}
        />
      </div>
    </nav>
  )
})
