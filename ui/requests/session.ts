import { desktopAPI, isDesktopMode } from '../bridge'
import { tracker } from '../usage/tracker'

let accountId: string | undefined
let endSignIn = () => {}
let checking: Promise<boolean> | undefined

/** Registers the signed-in account and the callback that ends its session locally. */
export function setSession(signedInAccountId: string | undefined, end: () => void) {
  accountId = signedInAccountId
  endSignIn = end
}

/**
 * Handles a request that was rejected as unauthenticated. The session has ended only if the service said so, in which
 * case no refresh token is stored any more. Returns whether it has ended; the login page is then shown.
 */
export function handleSessionInvalid(): Promise<boolean> {
  checking ??= endIfOver().finally(() => {
    checking = undefined
  })
  return checking
}

async function endIfOver() {
  if (isDesktopMode()) {
    try {
      if (await desktopAPI.auth.getRefreshToken(accountId)) return false
      await desktopAPI.auth.clearAccessToken(accountId)
      await desktopAPI.auth.clearRefreshToken(accountId)
    } catch (error) {
      console.error('[Session] Tokens could not be read or cleared:', error)
      return false
    }
  }
  tracker.track('auth_logout', { trigger_source: 'session_invalid' })
  endSignIn()
  location.hash = '/login'
  return true
}
