import { PanelRightOpen } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../kit/cn'
import { IconButton } from '../../kit/icon-button'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import { Divider } from './divider'
import { usePaneWidths } from './use-pane-widths'

const t = text('workspace')

/**
 * Lays out the left navigation, the chat and the right panel. The panes arrive as elements, so a drag does not render
 * them again. They stay mounted beneath a maximised panel, which preserves drafts and scroll positions.
 * In a window narrower than 1024 px, the right panel is capped to leave room for the chat; its stored width stays. In
 * a still narrower one it covers the other panes.
 */
export function PaneLayout({
  left,
  chat,
  right,
  isLeftOpen,
  onCollapseLeft,
}: {
  left: ReactNode
  chat: ReactNode
  right: ReactNode
  isLeftOpen: boolean
  onCollapseLeft(): void
}) {
  const isMaximized = useWorkspaceStore(store => store.isRightPanelMaximized)
  const isRightOpen = useWorkspaceStore(store => store.isRightPanelOpen) || isMaximized
  const { container, widths, beginResize, hasRoomForAll } = usePaneWidths(isLeftOpen, onCollapseLeft)
  const isCovering = isMaximized || (isRightOpen && !hasRoomForAll)
  return (
    <div
      id="workspace-container"
      ref={container}
      className="window-drag relative z-1 flex h-full gap-0.5 overflow-clip p-1.5"
    >
      <div inert={isCovering} className={cn('flex min-w-0 flex-1 gap-0.5', isCovering && 'opacity-0')}>
        {isLeftOpen && (
          <>
            <div className="shrink-0" style={{ width: widths.left }}>
              {left}
            </div>
            <Divider
              label={t('resizeLeftPanelAriaLabel')}
              width={widths.left}
              beginResize={() => beginResize('left')}
            />
          </>
        )}
        <main className="window-no-drag flex min-w-0 flex-1 flex-col overflow-hidden rounded-sheet border border-border bg-card">
          {chat}
        </main>
        {isRightOpen && (
          <Divider
            label={t('resizeRightPanelAriaLabel')}
            width={widths.right}
            beginResize={() => beginResize('right')}
          />
        )}
      </div>
      {isRightOpen ? (
        <div className={cn('shrink-0', isLeftOpen && 'max-lg:max-w-110')} style={{ width: widths.right }}>
          <div className={isCovering ? 'absolute inset-1.5' : 'h-full'}>{right}</div>
        </div>
      ) : (
        <IconButton
          label={t('expandRightPanel')}
          side="left"
          className="window-no-drag mt-1.5 ml-1 hover:bg-card"
          onClick={expandRightPanel}
        >
          <PanelRightOpen className="size-4" />
        </IconButton>
      )}
    </div>
  )
}

function expandRightPanel() {
  tracker.track('workspace_panel_toggle', { panel: 'right', action: 'expand' })
  useWorkspaceStore.getState().setIsRightPanelOpen(true)
}
