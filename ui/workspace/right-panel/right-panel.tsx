import { useQuery } from '@tanstack/react-query'
import { memo, useDeferredValue } from 'react'
import { cn } from '../../kit/cn'
import { Waiting } from '../../kit/placeholders'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import { useWorkspaceStore } from '../../workspace-store'
import { useClosing } from '../panes/use-closing'
import type { TabId } from '../tab-order'
import { TabBar } from './tab-bar'
import { TAB_CONFIG, TAB_PANEL_ID, type TabPageProps, tabElementId } from './tabs'

const t = text('common')

const removePanel = () =>
  useWorkspaceStore.setState({ isRightPanelOpen: false, isRightPanelMaximized: false })

/** The tab strip and the page of the active tab. */
export const RightPanel = memo(function RightPanel(props: TabPageProps) {
  const activeTab = useWorkspaceStore(store => store.activeTab)
  const isMaximized = useWorkspaceStore(store => store.isRightPanelMaximized)
  const { isClosing, close } = useClosing('right', removePanel)
  useTrackScreen(`right_panel_${activeTab}`)

  function collapse() {
    if (!useWorkspaceStore.getState().isRightPanelMaximized) return close()
    tracker.track('workspace_panel_toggle', { panel: 'right', action: 'collapse' })
    removePanel()
  }

  return (
    <aside
      data-state={isClosing ? 'closed' : 'open'}
      className={cn(
        'motion-pane window-no-drag flex h-full flex-col [--pane-slide:16px]',
        'overflow-hidden rounded-sheet border border-border bg-card',
      )}
    >
      <TabBar onCollapse={collapse} />
      <div
        // A new key also resets the scroll position. The browser's page belongs to no single brand.
        key={activeTab === 'browser' ? activeTab : `${activeTab}:${props.brandId}`}
        id={TAB_PANEL_ID}
        role="tabpanel"
        aria-labelledby={tabElementId(activeTab)}
        className={cn(
          '@container relative min-h-0 flex-1 overflow-x-hidden overflow-y-auto',
          // Titles, bars and cards begin below the first tab.
          isMaximized && '[--page-inset:--spacing(22.5)]',
        )}
      >
        <TabPage tab={activeTab} {...props} />
      </div>
    </aside>
  )
})

/** Loads through a query instead of `lazy`, because React keeps a Suspense fallback on screen for 300 ms. */
function TabPage({ tab, ...props }: TabPageProps & { tab: TabId }) {
  const { load } = TAB_CONFIG[tab]
  const { data } = useQuery({
    queryKey: ['tab-page', tab],
    queryFn: () => load!(),
    enabled: !!load,
    staleTime: Infinity,
    gcTime: Infinity,
    throwOnError: true,
  })
  // Code that has just loaded runs slowly, so its first render must not block input.
  const Page = useDeferredValue(data)
  return Page ? <Page {...props} /> : load && <Waiting text={t('loading')} />
}
