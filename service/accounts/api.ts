import { z } from 'zod'
import { type Call, jsonBody, ok, type Reply, type Routes, ServiceError } from '../http/call'
import { type Account, type Accounts, toUser } from './accounts'
import type { Sessions } from './sessions'
import type { SignInCodes } from './sign-in-codes'
import type { WebSessions } from './web-sessions'

const exchangeSchema = z.object({ code: z.string(), state: z.string(), code_verifier: z.string() })
const refreshSchema = z.object({ refresh_token: z.string() })

export interface SignedIn {
  account: Account
  sessionId: string
}

/** Wraps a handler that only a signed-in application may call. */
export type Authenticate = (
  handle: (call: Call, who: SignedIn) => Reply | Promise<Reply>,
) => (call: Call) => Reply | Promise<Reply>

export const authenticateWith =
  (accounts: Accounts, sessions: Sessions): Authenticate =>
  handle =>
  call => {
    const token = call.headers.authorization?.match(/^Bearer (.+)$/)?.[1]
    const claims = token && sessions.verify(token)
    const account = claims && accounts.get(claims.sub)
    if (!account) throw new ServiceError(401, 'unauthorized', '登录已过期，请重新登录')
    return handle(call, { account, sessionId: claims.sid })
  }

export const authRoutes = (
  authenticate: Authenticate,
  sessions: Sessions,
  codes: SignInCodes,
  webSessions: WebSessions,
): Routes => ({
  'POST /api/v1/auth/desktop/exchange': call => {
    const { code, state, code_verifier } = jsonBody(call, exchangeSchema)
    return ok(sessions.start(codes.redeem(code, state, code_verifier)))
  },

  'POST /api/v1/auth/refresh': call => {
    const pair = sessions.refresh(jsonBody(call, refreshSchema).refresh_token)
    if (!pair) throw new ServiceError(401, 'unauthorized', '登录已过期，请重新登录')
    return ok(pair)
  },

  'GET /api/v1/auth/me': authenticate((_, { account }) => ok(toUser(account))),

  'POST /api/v1/auth/logout': authenticate((_, { account, sessionId }) => {
    sessions.end(sessionId)
    webSessions.endAll(account.id)
    return ok(null)
  }),
})
