import { desktopAPI, isDesktopMode } from '../bridge'
import { tracker } from '../usage/tracker'

let accountId: string | undefined
let endSignIn = () => {}
let checking: Promise<boolean> | undefined

/** The sign-in state tells who is signed in, and what ends that without the service. */
export function setSession(signedInAccountId: string | undefined, end: () => void) {
  accountId = signedInAccountId
  endSignIn = end
}

/**
 * Called when a request was refused for want of a valid sign-in. The sign-in is over only when the service said so:
 * then no refresh token is stored any more. Resolves to whether it is over; the login page shows then.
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
