import { ChevronLeft, ChevronRight, Maximize2, Minimize2, PanelRightClose } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { desktopAPI } from '../../bridge'
import type { WindowBrowserState } from '../../browser/browser-state'
import { cn } from '../../kit/cn'
import { IconButton } from '../../kit/icon-button'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import type { TabId } from '../tab-order'
import { TAB_CONFIG, TAB_PANEL_ID, tabElementId } from './tabs'
import { useTabReorder } from './use-tab-reorder'

const t = text('workspace')

export function TabBar({ onCollapse }: { onCollapse(): void }) {
  const isMaximized = useWorkspaceStore(store => store.isRightPanelMaximized)

  function toggleMaximized() {
    tracker.track('workspace_panel_toggle', { panel: 'right', action: isMaximized ? 'restore' : 'maximize' })
    useWorkspaceStore.getState().setIsRightPanelMaximized(!isMaximized)
  }

  return (
    <header
      className={cn(
        'flex h-10.5 shrink-0 items-center gap-0.5 border-b border-border pr-2',
        isMaximized ? 'pl-20' : 'pl-2.5',
      )}
    >
      <TabStrip />
      <IconButton
        label={t(isMaximized ? 'restorePanel' : 'maximizePanel')}
        // The document keeps the focus. Otherwise the next typed space would press the button again.
        onMouseDown={event => event.preventDefault()}
        onClick={toggleMaximized}
      >
        {isMaximized ? <Minimize2 /> : <Maximize2 />}
      </IconButton>
      <IconButton label={t('collapseRightPanel')} onClick={onCollapse}>
        <PanelRightClose className="size-4" />
      </IconButton>
    </header>
  )
}

function selectTab(tab: TabId) {
  const { setActiveTab, currentBrand } = useWorkspaceStore.getState()
  setActiveTab(tab)
  if (tab === 'preference' && currentBrand)
    desktopAPI.mediaDelivery
      .syncOrders({ brandId: currentBrand.id })
      .catch(error => console.warn('[TabBar] 点击信源 Tab 触发订单状态即时同步失败', error))
}

function TabStrip() {
  const tabOrder = useWorkspaceStore(store => store.tabOrder)
  const activeTab = useWorkspaceStore(store => store.activeTab)
  const strip = useRef<HTMLDivElement>(null)
  const { reorder, stripHandlers } = useTabReorder(strip)
  const canScroll = useScrollableSides(strip)

  // The observer reports once at the start, and again whenever the panel's width could hide the active tab.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a tab can be dropped at the strip's hidden end
  useEffect(() => {
    const observer = new ResizeObserver(() =>
      document
        .getElementById(tabElementId(activeTab))
        ?.scrollIntoView({ behavior: 'smooth', block: 'nearest', inline: 'nearest' }),
    )
    observer.observe(strip.current!)
    return () => observer.disconnect()
  }, [activeTab, tabOrder])

  // Every tab is also a tab stop, because the browser tab blocks the arrow keys while automation runs.
  function selectByKey(event: KeyboardEvent, index: number) {
    const target = { ArrowLeft: index - 1, ArrowRight: index + 1, Home: 0, End: -1 }[event.key]
    if (target === undefined) return
    event.preventDefault()
    const tab = tabOrder.at(target % tabOrder.length)!
    selectTab(tab)
    document.getElementById(tabElementId(tab))!.focus({ preventScroll: true })
  }

  const scrollTo = (left: number) => strip.current!.scrollTo({ left, behavior: 'smooth' })

  return (
    <div className="relative -mb-px h-10.5 min-w-0 flex-1">
      <div
        ref={strip}
        role="tablist"
        aria-label={t('rightPanelTabs')}
        {...stripHandlers}
        className="relative flex h-full cursor-grab scroll-px-8 overflow-x-auto select-none [scrollbar-width:none] active:cursor-grabbing"
      >
        {tabOrder.map((tab, index) => (
          <button
            key={tab}
            type="button"
            role="tab"
            id={tabElementId(tab)}
            data-tab={tab}
            data-tour={TAB_CONFIG[tab].tourTarget}
            aria-selected={tab === activeTab}
            aria-controls={TAB_PANEL_ID}
            title={t('longPressReorderHint')}
            onClick={() => selectTab(tab)}
            onKeyDown={event => selectByKey(event, index)}
            className={cn(
              'relative flex shrink-0 items-center gap-1.5 rounded-control px-2.5 text-body-sm whitespace-nowrap -outline-offset-4 transition-colors',
              tab === activeTab
                ? 'font-semibold after:absolute after:inset-x-2.5 after:bottom-0 after:h-0.5 after:rounded-full after:bg-primary [&_svg]:text-primary'
                : 'text-muted-foreground hover:text-foreground',
              tab === reorder?.tab && 'opacity-30',
            )}
          >
            <TabLabel tab={tab} />
          </button>
        ))}
        {reorder?.indicatorLeft !== undefined && (
          <span
            data-slot="drop-indicator"
            className="absolute inset-y-2 w-[2.5px] -translate-x-1/2 rounded-full bg-primary"
            style={{ left: reorder.indicatorLeft }}
          />
        )}
      </div>
      {canScroll.left && !reorder && <ScrollButton side="left" onClick={() => scrollTo(0)} />}
      {canScroll.right && !reorder && (
        <ScrollButton side="right" onClick={() => scrollTo(strip.current!.scrollWidth)} />
      )}
      {reorder &&
        createPortal(
          <div
            className="pointer-events-none fixed z-[80] flex h-8 items-center gap-1.5 rounded-control border border-border bg-popover px-2.5 text-body-sm whitespace-nowrap opacity-90 shadow-menu"
            style={{ left: reorder.mouseX - 50, top: reorder.mouseY - 22 }}
          >
            <TabLabel tab={reorder.tab} />
          </div>,
          document.body,
        )}
    </div>
  )
}

function TabLabel({ tab }: { tab: TabId }) {
  const { icon: Icon, label } = TAB_CONFIG[tab]
  return (
    <>
      <span className="relative">
        <Icon aria-hidden className="size-3.5" />
        {tab === 'browser' && <BusyDot />}
      </span>
      {label}
    </>
  )
}

const busyColors: Partial<Record<WindowBrowserState, string>> = {
  navigating: 'bg-success',
  locked: 'bg-success',
  awaiting_takeover: 'bg-destructive',
}

function BusyDot() {
  const color = useWorkspaceStore(store => busyColors[store.browserState])
  if (!color) return null
  return (
    <span
      className={cn('absolute -top-1 -right-1 size-2 animate-pulse rounded-full ring ring-card', color)}
    />
  )
}

const ScrollButton = ({ side, onClick }: { side: 'left' | 'right'; onClick(): void }) => (
  <button
    type="button"
    aria-label={side === 'left' ? '向左滚动' : '向右滚动'}
    // The arrow keys scroll the strip for keyboard users.
    tabIndex={-1}
    onClick={onClick}
    className={cn(
      'absolute top-0 bottom-px flex w-6 items-center justify-center bg-card text-muted-foreground hover:text-foreground [&_svg]:size-3.5',
      // Beside the button the tabs fade. A click there reaches the tab.
      'after:pointer-events-none after:absolute after:inset-y-0 after:w-4 after:from-card after:to-transparent',
      side === 'left'
        ? 'left-0 after:left-full after:bg-linear-to-r'
        : 'right-0 after:right-full after:bg-linear-to-l',
    )}
  >
    {side === 'left' ? <ChevronLeft /> : <ChevronRight />}
  </button>
)

/** Returns on which sides of the strip tabs are hidden. */
function useScrollableSides(stripRef: RefObject<HTMLElement | null>) {
  const [left, setLeft] = useState(false)
  const [right, setRight] = useState(false)
  useEffect(() => {
    const strip = stripRef.current!
    const measure = () => {
      setLeft(strip.scrollLeft > 2)
      setRight(strip.scrollWidth - strip.clientWidth - strip.scrollLeft > 2)
    }
    const observer = new ResizeObserver(measure)
    observer.observe(strip)
    strip.addEventListener('scroll', measure)
    return () => {
      observer.disconnect()
      strip.removeEventListener('scroll', measure)
    }
  }, [stripRef])
  return { left, right }
}
