// A fallback window for URLs that the system browser cannot open. It shares the embedded browser's sign-ins.
import { APP_NAME } from '../../common/settings'
import type { Application, AppWindow } from '../../runtime/types'
import { log } from '../base/log'
import { isAuthCallback, readAuthCallback, type SignInCallback } from './deep-link'

interface InAppWindowOptions {
  /** Called with the code and state when the page completes a sign-in. The window is already closed by then. */
  onSignIn?: SignInCallback
}

export async function openExternalWithFallback(
  application: Application,
  url: string,
  options: InAppWindowOptions = {},
) {
  try {
    await application.shell.openExternal(url)
  } catch (error) {
    log.warn('[openExternal] The system browser did not open, using a window instead:', error)
    await openInAppWindow(application, url, options)
  }
}

export async function openInAppWindow(
  application: Application,
  url: string,
  { onSignIn }: InAppWindowOptions = {},
): Promise<AppWindow> {
  const window = await application.windows.open({
    width: 1024,
    height: 768,
    title: APP_NAME,
    content: { kind: 'address', url },
  })
  window.on('didFailLoad', failure => {
    const wasStopped = failure.description === 'ERR_ABORTED'
    if (failure.isMainFrame && !wasStopped)
      log.error('[openExternal] Fallback window failed to load URL:', url, failure)
  })
  window.on('newWindow', ({ url: next }) => {
    if (/^https?:\/\//i.test(next))
      openExternalWithFallback(application, next).catch(error =>
        log.error('[openExternal] A link could not be opened:', next, error),
      )
  })
  if (onSignIn) interceptSignIn(window, onSignIn)
  return window
}

function interceptSignIn(window: AppWindow, onSignIn: SignInCallback) {
  const stop = window.on('willNavigate', event => {
    if (!isAuthCallback(event.url)) return
    event.preventDefault()
    stop()
    window.destroy()
    const { code, state } = readAuthCallback(event.url)
    if (code && state) onSignIn(code, state)
    else log.warn('[openExternal] velmora redirect missing code or state')
  })
}
