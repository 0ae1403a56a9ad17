import { useEffect, useRef, useState } from 'react'
import type { WebViewElement, WebViewElementEvents } from '../../common/web-view-element'
import { urlFetchAPI } from '../bridge'
import { cn } from '../kit/cn'
import { isPageFailure, OUT_OF_SIGHT } from './webview-layer'

/** The hidden page that the main process reads when a web site is imported. */
export function FetchWebviewLayer() {
  const [requestId, setRequestId] = useState<string | null>(null)
  useEffect(() => {
    const active = new Set<string>()
    const stops = [
      urlFetchAPI.onMount(({ requestId }) => {
        if (active.has(requestId)) return console.debug('[FetchWebviewLayer] Mounted already:', requestId)
        active.add(requestId)
        setRequestId(requestId)
      }),
      urlFetchAPI.onUnmount(({ requestId }) => {
        active.delete(requestId)
        setRequestId(current => (current === requestId ? null : current))
      }),
    ]
    return () => stops.forEach(stop => stop())
  }, [])

  return (
    requestId !== null && (
      <div aria-hidden className={cn('fixed top-0 left-0 h-[800px] w-[1280px]', OUT_OF_SIGHT)}>
        <FetchedPage key={requestId} requestId={requestId} />
      </div>
    )
  )
}

/** Replies to each request once, with either the view to read or an error. */
function FetchedPage({ requestId }: { requestId: string }) {
  const view = useRef<WebViewElement>(null)
  useEffect(() => {
    const element = view.current!
    let hasReplied = false
    const fail = (reason: string) => {
      hasReplied = true
      void urlFetchAPI.failure({ requestId, reason })
    }
    const register = () => {
      if (hasReplied || !element.viewId) return
      hasReplied = true
      void urlFetchAPI.register({ requestId, webContentsId: element.viewId })
    }
    const ready = () => {
      register()
      if (hasReplied) return
      console.warn('[FetchWebviewLayer] The view has no id:', requestId)
      fail('网页容器初始化失败')
    }
    const failed = ({ detail }: CustomEvent<WebViewElementEvents['did-fail-load']>) => {
      if (!hasReplied && isPageFailure(detail)) fail(detail.description || '未知错误')
    }

    element.addEventListener('dom-ready', ready)
    element.addEventListener('did-fail-load', failed)
    register()
    return () => {
      element.removeEventListener('dom-ready', ready)
      element.removeEventListener('did-fail-load', failed)
    }
  }, [requestId])
  return <web-view ref={view} src="about:blank" className="size-full" />
}
