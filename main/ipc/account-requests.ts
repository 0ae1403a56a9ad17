import { randomBytes } from 'node:crypto'
import { accountRequests } from '../../common/ipc/requests-accounts'
import type { Application } from '../../runtime/types'
import { getSignedOutAccountId } from '../accounts/active-account'
import { WindowChatIndex } from '../accounts/chat-index'
import { StoredSessions } from '../accounts/stored-sessions'
import { UnsentInputFolder } from '../accounts/unsent-input'
import { resolveAccountPath } from '../base/path-guards'
import { readStoredJson, writeStoredJson } from '../base/stored-json'
import {
  AUTH_CALLBACK,
  dispatchAuthCallback,
  registerDeepLinkProtocol,
  windowsWithBridge,
} from '../shell/deep-link'
import { openExternalWithFallback, openInAppWindow } from '../shell/in-app-window'
import type { LocalService } from '../shell/local-service'
import { registerRequests } from './register'

/** Registers the handlers for signing in and out and for the window's per-account files. */
export function registerAccountRequests(
  application: Application,
  userDataDir: string,
  localService: Pick<LocalService, 'signInProof'> | undefined,
) {
  const sessions = new StoredSessions(userDataDir)
  const chatIndex = new WindowChatIndex()
  /** The window may still have a change to finish for the account that has just signed out. */
  const resolve = (filePath: string) =>
    resolveAccountPath(
      userDataDir,
      filePath,
      sessions.signedInAccountId() ?? getSignedOutAccountId(userDataDir),
    )
  const unsentInputOf = (accountId: string) =>
    new UnsentInputFolder(resolve(`accounts/${accountId}/unsent-input`))

  registerRequests(application.ipc, accountRequests, {
    'auth:setSessionCredentials': ({ accountId, token, refreshToken }) =>
      sessions.signIn(accountId, token, refreshToken),
    'auth:setAccessToken': ({ token, accountId }) => sessions.setAccessToken(token, accountId),
    'auth:setRefreshToken': ({ token, accountId }) => sessions.setRefreshToken(token, accountId),
    'auth:getAccessToken': account => sessions.getAccessToken(account?.accountId),
    'auth:getRefreshToken': account => sessions.getRefreshToken(account?.accountId),
    'auth:getSignedInAccount': () => (sessions.getRefreshToken() ? sessions.signedInAccountId() : null),
    'auth:clearAccessToken': account => sessions.clearAccessToken(account?.accountId),
    'auth:clearRefreshToken': account => sessions.clearRefreshToken(account?.accountId),
    'auth:deduplicatedRefreshAccessToken': account => sessions.refresh(account?.accountId),

    'auth:openWebLogin': async ({ loginPageUrl, state = randomBytes(16).toString('hex'), codeChallenge }) => {
      const query = new URLSearchParams({ redirect: AUTH_CALLBACK, state })
      if (codeChallenge) query.set('code_challenge', codeChallenge)
      if (codeChallenge && localService) query.set('proof', localService.signInProof(codeChallenge))
      const url = `${loginPageUrl}/desktop-bridge?${query}&prompt=select_account`
      // Another instance may have been started later, and the link must come back to this one.
      void registerDeepLinkProtocol(application)
      // macOS may take our own engine for the system browser and hand the sign-in page to it.
      const open = process.platform === 'darwin' ? openInAppWindow : openExternalWithFallback
      await open(application, url, {
        onSignIn: (code, state) => dispatchAuthCallback(code, state, windowsWithBridge(application)),
      })
      return { state }
    },

    'chat-index:read': ({ filePath }, { sender }) => chatIndex.read(sender, resolve(filePath)),
    'chat-index:write': ({ filePath, data }, { sender }) => chatIndex.write(sender, resolve(filePath), data),
    'workspace-store:read': ({ filePath }) => readStoredJson(resolve(filePath), {}),
    'workspace-store:write': ({ filePath, data }) => writeStoredJson(resolve(filePath), data),

    'unsent-input:read': ({ accountId }) => unsentInputOf(accountId).read(),
    'unsent-input:write': ({ accountId, changes }) => unsentInputOf(accountId).write(changes),
  })
}
