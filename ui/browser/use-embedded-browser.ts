import { useCallback, useEffect, useRef, useState } from 'react'
import { browserAPI } from '../bridge'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useWorkspaceStore } from '../workspace-store'
import { openAddress } from './open-address'
import { useBrowserVisit } from './use-browser-visit'
import { useOccupyingBrand } from './use-occupancy'
import { focusPage } from './webview-layer'

const t = text('workspace')

type PendingAction = 'navigate' | 'reload' | 'takeover' | 'release' | 'close'

/** Provides the state of the address field and the user's actions on the embedded page. */
export function useEmbeddedBrowser(brandId: string) {
  const announcedState = useWorkspaceStore(store => store.browserState)
  const url = useWorkspaceStore(store => store.browserUrl)
  const reason = useWorkspaceStore(store => store.browserTakeoverReason)
  const occupyingBrand = useOccupyingBrand(brandId)
  const endVisit = useBrowserVisit(brandId)
  const [address, setAddress] = useState(url)
  const [error, setError] = useState<string>()
  const isTyping = useRef(false)
  const lastEntered = useRef(0)
  const [pending, setPending] = useState<PendingAction>()
  // The main process announces no state until the first page has loaded.
  const state = announcedState === 'idle' && pending === 'navigate' ? 'navigating' : announcedState

  const fill = useCallback((text: string) => {
    isTyping.current = false
    setAddress(text)
    setError(undefined)
  }, [])

  useEffect(
    () =>
      useWorkspaceStore.subscribe((now, before) => {
        const hasChanged = now.browserUrl !== before.browserUrl || now.browserState !== before.browserState
        // A closed page is replaced by a blank one.
        if (hasChanged && !isTyping.current) fill(now.browserUrl === 'about:blank' ? '' : now.browserUrl)
      }),
    [fill],
  )

  const end = (action: PendingAction) => setPending(now => (now === action ? undefined : now))

  /** The typed text is not replaced by a page's URL until the user leaves the field. */
  function type(text: string) {
    fill(text)
    isTyping.current = true
  }

  async function navigate(typed: string, quickLink?: string) {
    // Chinese input methods type this colon.
    const trimmed = typed.trim().replace('：//', '://')
    if (!trimmed) return
    if (/^(file|javascript):/.test(trimmed)) {
      setError(t('browser.protocolError'))
      const failure = { error_type: 'protocol_error', error_message: 'Unsupported protocol' }
      return tracker.track('browser_navigate_error', { brand_id: brandId, url: trimmed, ...failure })
    }
    const url = /^https?:\/\//.test(trimmed) ? trimmed : `https://${trimmed}`
    fill(url)
    const source = quickLink
      ? { source: 'quick_link', quick_link_name: quickLink }
      : { source: 'manual_input' }
    tracker.track('browser_navigate', { brand_id: brandId, url, ...source })
    setPending('navigate')
    focusPage()
    const entered = ++lastEntered.current
    const failure = await openAddress(url).then(
      ({ error }) => error,
      error => error,
    )
    // The user has corrected the address in the meantime.
    if (entered !== lastEntered.current) return
    end('navigate')
    if (failure && failure.code !== 'browser_closed') showFailure(url, failure)
  }

  function showFailure(url: string, { code, message }: { code?: string; message: string }) {
    const failure = { error_type: 'load_error', error_message: message }
    tracker.track('browser_navigate_error', { brand_id: brandId, url, ...failure })
    // When a page is open, the page area itself shows the failure. An invalid address never gets that far.
    if (useWorkspaceStore.getState().browserState !== 'idle' && code !== 'validation') return
    // The user is already correcting the address.
    if (isTyping.current) return
    setAddress(url)
    setError('网页无法打开，请检查网址和网络后重试')
  }

  /** Runs one action at a time. Its outcome arrives as a status event. */
  async function act(action: PendingAction, request: () => Promise<unknown>) {
    setPending(action)
    try {
      await request()
    } catch (error) {
      console.error(`[BrowserTab] ${action} failed:`, error)
    }
    end(action)
  }

  return {
    state,
    reason,
    occupyingBrand,
    address,
    error,
    pending,
    type,
    endTyping: () => {
      isTyping.current = false
    },
    clear: () => fill(''),
    navigate,
    goBack: () => {
      focusPage()
      return browserAPI.goBack()
    },
    goForward: () => {
      focusPage()
      return browserAPI.goForward()
    },
    reload: () =>
      url &&
      act('reload', async () => {
        focusPage()
        await openAddress(url)
        tracker.track('browser_reload', { brand_id: brandId, url })
      }),
    takeOver: () =>
      act('takeover', async () => {
        await browserAPI.takeover()
        focusPage()
        tracker.track('browser_takeover', { brand_id: brandId, url, ...(reason && { reason }) })
      }),
    release: () =>
      act('release', async () => {
        await browserAPI.release()
        tracker.track('browser_release', { brand_id: brandId, url })
      }),
    close: () =>
      act('close', async () => {
        // Closing takes a moment, in which the user may type the next address.
        fill('')
        await browserAPI.close()
        useWorkspaceStore.setState({ browserState: 'idle', browserUrl: '', browserTakeoverReason: null })
        endVisit()
      }),
  }
}
