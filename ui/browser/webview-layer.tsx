import { TriangleAlert } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { toast } from 'sonner'
import type { WebViewElement, WebViewElementEvents } from '../../common/web-view-element'
import { browserAPI } from '../bridge'
import { cn } from '../kit/cn'
import { ErrorState, Waiting } from '../kit/placeholders'
import { text } from '../texts'
import { useWorkspaceStore } from '../workspace-store'
import { openAddress, useIsOpening } from './open-address'
import { useBrowserViewportStore } from './viewport-store'

const t = text('workspace')

const FALLBACK_WIDTH = 1280
const FALLBACK_HEIGHT = 800
const MOST_NOTICES = 3

/**
 * Moves the page off screen. It keeps its size and keeps running, but cannot show between the panes or take the
 * focus.
 */
export const OUT_OF_SIGHT = 'invisible -translate-x-[200vw]'

/** Lets the user type into the page at once after taking it over. Otherwise a password could end up in the chat. */
export const focusPage = () => document.querySelector<WebViewElement>('web-view')?.focus()

interface LoadError {
  url: string
  errorDescription: string
}

/**
 * Renders the embedded page over the browser tab's empty area while that tab is visible. It is mounted outside the
 * tab, so that switching tabs or collapsing panes does not close or reload it.
 */
export function WebviewLayer() {
  // Changing this key creates a new web view.
  const [webviewKey, setWebviewKey] = useState(0)
  const [loadError, setLoadError] = useState<LoadError | null>(null)
  const isOnTop = useIsOnTop()
  const place = usePlace()
  useEffect(() => browserAPI.onWebviewCrashed(() => setWebviewKey(key => key + 1)), [])

  return (
    <div style={place} className={cn('fixed', isOnTop ? 'z-10' : OUT_OF_SIGHT)}>
      <PageView key={webviewKey} onLoadError={setLoadError} />
      {loadError && <LoadFailure {...loadError} />}
    </div>
  )
}

function useIsOnTop() {
  const isShown = useWorkspaceStore(
    store =>
      store.browserState !== 'idle' &&
      store.activeTab === 'browser' &&
      (store.isRightPanelOpen || store.isRightPanelMaximized),
  )
  const isResizing = useBrowserViewportStore(store => store.isResizingPanel)
  return isShown && !isResizing
}

/** Computes the page's position. A page that automation has narrowed is centred in its area. */
function usePlace() {
  const { containerLeft, containerTop, containerWidth, containerHeight, viewportOverride } =
    useBrowserViewportStore()
  const free = containerWidth - (viewportOverride?.width ?? containerWidth)
  return {
    // Until the tab has been measured, the page waits beside the window, where it can already take the focus.
    left: containerWidth ? containerLeft + Math.max(0, Math.floor(free / 2)) : -FALLBACK_WIDTH,
    top: containerTop,
    width: containerWidth || FALLBACK_WIDTH,
    height: containerHeight || FALLBACK_HEIGHT,
  }
}

/** Registers the web view with the main process. If that is rejected, it tries again when the next page loads. */
function PageView({ onLoadError }: { onLoadError(error: LoadError | null): void }) {
  const view = useRef<WebViewElement>(null)
  const isUsersPage = useWorkspaceStore(store => store.browserState === 'taken_over')
  useEffect(() => {
    const element = view.current!
    let isRegistered = false
    const register = async () => {
      if (isRegistered || !element.viewId) return
      isRegistered = true
      const reply = await browserAPI
        .registerWebview({ webContentsId: element.viewId })
        .catch((error: unknown) => ({ error }))
      if (reply.error) isRegistered = false
    }
    const showFailure = ({ detail }: CustomEvent<WebViewElementEvents['did-fail-load']>) => {
      if (isPageFailure(detail))
        onLoadError({ url: detail.url, errorDescription: detail.description || '未知错误' })
    }
    let noticeCount = 0
    const explain = (refusal: string) => {
      if (useWorkspaceStore.getState().browserState !== 'taken_over') return
      // A page can cause hundreds within seconds, and drawing them all would block the window.
      toast.warning(refusal, { id: `page-notice-${noticeCount++ % MOST_NOTICES}` })
    }
    const explainPopUp = ({ detail }: CustomEvent<WebViewElementEvents['new-window']>) => {
      if (detail.kind === 'pop-up') explain(t('browser.popUpRefused'))
    }
    const explainDownload = () =>
      explain('内置浏览器不能下载文件。如需下载，请复制网址，用您电脑上的浏览器打开。')
    const explainDialog = ({
      detail: { kind, text },
    }: CustomEvent<WebViewElementEvents['dialog-refused']>) => {
      const question = `网页询问“${text}”，内置浏览器已按“取消”回答。如需确认，请复制网址，用您电脑上的浏览器打开。`
      if (text.trim()) explain(kind === 'alert' ? `网页提示：${text}` : question)
    }
    const hideFailure = () => onLoadError(null)

    element.addEventListener('dom-ready', register)
    element.addEventListener('did-fail-load', showFailure)
    element.addEventListener('did-navigate', hideFailure)
    element.addEventListener('new-window', explainPopUp)
    element.addEventListener('download-refused', explainDownload)
    element.addEventListener('dialog-refused', explainDialog)
    void register()
    return () => {
      element.removeEventListener('dom-ready', register)
      element.removeEventListener('did-fail-load', showFailure)
      element.removeEventListener('did-navigate', hideFailure)
      element.removeEventListener('new-window', explainPopUp)
      element.removeEventListener('download-refused', explainDownload)
      element.removeEventListener('dialog-refused', explainDialog)
    }
  }, [onLoadError])
  return (
    <div className={cn('size-full', !isUsersPage && 'cursor-not-allowed')}>
      <web-view
        ref={view}
        src="about:blank"
        aria-label={t('browser.page')}
        aria-description={t('browser.leavePage')}
        // Text typed now would get into the question that automation is writing.
        inert={!isUsersPage}
        className="size-full"
      />
    </div>
  )
}

const ABORTED = -3

/** A failed subframe, or a load replaced by another one, is not a failure of the page. */
export const isPageFailure = ({ code, url, isMainFrame }: WebViewElementEvents['did-fail-load']) =>
  isMainFrame && code !== ABORTED && url !== '' && url !== 'about:blank'

/** Covers the engine's own error page, which stays until the next server answers. */
function LoadFailure({ url, errorDescription }: LoadError) {
  const isOpening = useIsOpening()
  return (
    <div className="absolute inset-0 grid place-items-center bg-card/99">
      {isOpening ? (
        <Waiting text={t('browser.status.navigating')} />
      ) : (
        <ErrorState
          icon={<TriangleAlert className="text-warning" />}
          title="页面加载失败"
          hint={
            <>
              请检查网址和网络连接（{errorDescription}）<span className="line-clamp-3">{url}</span>
            </>
          }
          retryLabel="重试"
          onRetry={() => void openAddress(url)}
        />
      )}
    </div>
  )
}
