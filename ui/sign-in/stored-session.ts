import { toast } from 'sonner'
import { desktopAPI, isDesktopMode } from '../bridge'
import { ApiError } from '../requests/errors'
import { inTime } from '../requests/in-time'
import { unwrapIpcResult } from '../requests/ipc-result'
import { tracker } from '../usage/tracker'
import { extractAccountIdFromJwt } from './account-of-token'
import type { User } from './sign-in-calls'
import * as calls from './sign-in-calls'

const RETRY_DELAY_MS = 5000
const UNREACHABLE_NOTICE = 'service-unreachable'

let earlyAnswer: Promise<User | undefined> | undefined

/** Asks the service for the user while the page is first drawn. `restoreSession` takes the answer. */
export function askForUserEarly() {
  earlyAnswer = fetchUserWithRefresh()
}

/**
 * Finds the user who is still signed in from an earlier run, and passes on undefined if there is none. While the
 * service cannot be reached, the account that has a refresh token counts as signed in, and the service is asked again.
 */
export async function restoreSession(signal: AbortSignal, onUser: (user: User | undefined) => void) {
  signal.addEventListener('abort', () => toast.dismiss(UNREACHABLE_NOTICE))
  for (let isFirst = true; ; isFirst = false) {
    const answer = earlyAnswer ?? fetchUserWithRefresh()
    earlyAnswer = undefined
    const user = await answer
    const accountId = user ? null : await findSignedInAccount()
    if (signal.aborted) return
    if (!accountId) {
      if (user) void identify(user)
      toast.dismiss(UNREACHABLE_NOTICE)
      return onUser(user)
    }
    if (isFirst) {
      onUser({ id: accountId, name: '离线', phone: '', created_at: '' })
      toast.warning('暂时连不上服务', {
        id: UNREACHABLE_NOTICE,
        description: '已保存的内容照常可用，应用会自动重新连接。',
        duration: Number.POSITIVE_INFINITY,
        closeButton: true,
      })
    }
    await new Promise(resolve => setTimeout(resolve, RETRY_DELAY_MS))
  }
}

/** An account whose token files cannot be read has to sign in again. */
const findSignedInAccount = async () =>
  isDesktopMode() ? desktopAPI.auth.getSignedInAccount().catch(() => null) : null

async function fetchUserWithRefresh(): Promise<User | undefined> {
  try {
    return await inTime(calls.me)
  } catch (error) {
    // A service that does not answer cannot renew the tokens either.
    return error instanceof ApiError ? refreshUser().catch(() => undefined) : undefined
  }
}

/** Refreshes the tokens and stores them under the account that they belong to. */
export async function refreshUser(): Promise<User> {
  await inTime(calls.refresh)
  const user = await inTime(calls.me)
  if (isDesktopMode()) {
    const [token, refreshToken] = [
      await desktopAPI.auth.getAccessToken(),
      await desktopAPI.auth.getRefreshToken(),
    ]
    if (!token || !refreshToken || extractAccountIdFromJwt(token) !== user.id)
      throw new Error('The tokens changed while they were renewed')
    await keepTokens(token, refreshToken, user.id)
  }
  return user
}

export const keepTokens = async (token: string, refreshToken: string, accountId: string) =>
  unwrapIpcResult(await desktopAPI.auth.setSessionCredentials({ token, refreshToken, accountId }), {
    channel: 'auth:setSessionCredentials',
    silent: true,
  })

/** Attributes the usage events that follow to the user. */
export const identify = ({ id, phone, created_at }: User) => tracker.identify(id, { phone, created_at })
