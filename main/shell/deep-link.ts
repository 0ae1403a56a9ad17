// Sign-in finishes in the system browser, which opens "velmora://auth/callback?code=…&state=…". The link is passed to
// the running instance, and one of its windows exchanges the code.

import type { Application, AppWindow } from '../../runtime/types'
import { log } from '../base/log'
import { sendToWindow } from '../base/window-events'
import { userDataArgument } from './environment'

const PROTOCOL = 'velmora'
export const AUTH_CALLBACK = `${PROTOCOL}://auth/callback`

export type SignInCallback = (code: string, state: string) => void

/** Makes the system open sign-in links with this instance, whatever user-data folder it was started with. */
export async function registerDeepLinkProtocol(application: Application) {
  const launch = application.isPackaged ? 'Production' : 'Dev'
  const ok = await application.registerScheme(PROTOCOL, [userDataArgument(application)]).catch(error => {
    log.warn('[DeepLink] Registration failed:', error)
    return false
  })
  log.info(`[DeepLink] ${launch} protocol registered: ok=${ok}, appPath=${application.appPath}`)
}

/**
 * Listens to all sources of deep links. Returns false when another instance is running: that instance receives the
 * link, and this one quits.
 */
export async function setupDeepLinkHandler(application: Application, onSignIn: SignInCallback) {
  if (process.env.VELMORA_DISABLE_SINGLE_INSTANCE === 'true') {
    log.info('[DeepLink] Single-instance lock skipped (VELMORA_DISABLE_SINGLE_INSTANCE=true)')
  } else {
    application.on('secondInstance', ({ argv }) => {
      log.info(`[DeepLink] A later start handed over ${argv.length} arguments`)
      handleAuthCallbackUrl(findDeepLink(argv), onSignIn)
      const window = windowsWithBridge(application)[0]
      if (window?.isMinimized) window.restore()
      window?.focus()
    })
    if (!(await application.requestSingleInstanceLock())) {
      log.info('[DeepLink] Another instance is already running. Quitting this instance.')
      application.quit()
      return false
    }
  }

  handleAuthCallbackUrl(findDeepLink(process.argv), onSignIn)
  return true
}

/** Returns the first argument that is one of our deep links. Some systems leave it in quotation marks. */
export const findDeepLink = (argv: string[]) =>
  argv
    .map(argument => argument.trim().replace(/^["']|["']$/g, ''))
    .find(argument => argument.startsWith(`${PROTOCOL}://`))

export const isAuthCallback = (url: string) => url.startsWith(AUTH_CALLBACK)

export function handleAuthCallbackUrl(url: string | undefined, onSignIn: SignInCallback) {
  if (!url) return
  const { code, state } = readAuthCallback(url)
  if (code && state) onSignIn(code, state)
  else log.warn('[DeepLink] Ignored a link without sign-in code and state')
}

export function readAuthCallback(url: string) {
  const query = isAuthCallback(url) ? new URL(url).searchParams : new URLSearchParams()
  return { code: query.get('code'), state: query.get('state') }
}

/** Only pages with the bridge can handle a sign-in. The main window is the oldest of them. */
export const windowsWithBridge = (application: Application) =>
  application.windows.all().filter(window => window.hasBridge)

/** Sends the code and state to the first ready window, or else to the first window once its page has loaded. */
export function dispatchAuthCallback(code: string, state: string, windows: AppWindow[]) {
  const open = windows.filter(window => !window.isDestroyed)
  const send = (window: AppWindow) => sendToWindow(window, 'auth:deep-link-callback', { code, state })
  const ready = open.find(window => !window.isLoading)
  if (ready) {
    send(ready)
    return log.info('[DeepLink] Sign-in code sent to a ready window')
  }
  const loading = open[0]
  if (!loading) return log.warn('[DeepLink] No usable window, the sign-in code is dropped')
  log.info('[DeepLink] Sign-in code waits until the page has loaded')
  const stop = [
    loading.on('didFinishLoad', () => {
      for (const off of stop) off()
      send(loading)
      log.info('[DeepLink] Sign-in code sent after loading')
    }),
    loading.on('closed', () =>
      log.warn('[DeepLink] Window closed before it loaded, the sign-in code is dropped'),
    ),
  ]
}

/** Delivers sign-ins as they arrive. One that arrives before any window exists waits for the first window. */
export function createSignInDelivery(application: Application) {
  let pending: { code: string; state: string } | undefined
  return {
    receive(code: string, state: string) {
      const windows = windowsWithBridge(application)
      if (windows.length) return dispatchAuthCallback(code, state, windows)
      pending = { code, state }
      log.info('[DeepLink] No window yet, code cached as pendingAuthCode')
    },
    deliverPending() {
      if (pending) dispatchAuthCallback(pending.code, pending.state, windowsWithBridge(application))
      pending = undefined
    },
  }
}
