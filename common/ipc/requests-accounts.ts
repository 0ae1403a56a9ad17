import { z } from 'zod'
import { AppError } from '../app-error'
import { checkedBy, nothing, requiredText } from './guards'
import { request } from './request'

const token = requiredText('Token is required')
/** Without an id, a request refers to the signed-in account. */
const accountId = z
  .string()
  .max(200)
  .optional()
  .transform(id => id || undefined)
const account = z.object({ accountId }).optional()
const freshToken = z.object({ token, accountId })
const signedInAccountId = checkedBy(id => {
  if (typeof id !== 'string' || !id || id === 'default')
    throw new AppError('validation', 'Valid accountId is required (must not be "default")')
})

const file = z.object({ filePath: z.string() })
const content = file.extend({ data: z.unknown().refine(value => value !== undefined, 'data is required') })

/** Begins with the brand's id if the entry belongs to a brand. */
const inputKey = z.string().regex(/^[\w.-]{1,200}$/)
const inputOwner = z.object({ accountId: z.string().min(1) })

/** Requests for the sign-in state and for the window's per-account files. */
export const accountRequests = {
  'auth:setSessionCredentials': request(
    z.object({ token, refreshToken: requiredText('RefreshToken is required'), accountId: signedInAccountId }),
    { perMinute: 10 },
  ).returns<void>(),
  'auth:setAccessToken': request(freshToken, { perMinute: 10, args: ['token', 'accountId'] }).returns<void>(),
  'auth:setRefreshToken': request(freshToken, {
    perMinute: 10,
    args: ['token', 'accountId'],
  }).returns<void>(),
  'auth:getAccessToken': request(account, { args: ['accountId'], unwrapped: true }).returns<string | null>(),
  'auth:getRefreshToken': request(account, { args: ['accountId'], unwrapped: true }).returns<string | null>(),
  /** Returns the id of the signed-in account, or null if no refresh token is stored for it. */
  'auth:getSignedInAccount': request(nothing, { unwrapped: true }).returns<string | null>(),
  'auth:clearAccessToken': request(account, { args: ['accountId'] }).returns<void>(),
  'auth:clearRefreshToken': request(account, { args: ['accountId'] }).returns<void>(),
  'auth:deduplicatedRefreshAccessToken': request(account, { args: ['accountId'], unwrapped: true }).returns<
    string | null
  >(),
  'auth:openWebLogin': request(
    z.object({
      loginPageUrl: z.url({ protocol: /^https?$/ }),
      state: z.string().optional(),
      codeChallenge: z.string().optional(),
    }),
    { args: ['loginPageUrl', 'state', 'codeChallenge'] },
  ).returns<{ state: string }>(),

  'chat-index:read': request(file, { args: ['filePath'] }).returns<unknown>(),
  'chat-index:write': request(content, { args: ['filePath', 'data'] }).returns<void>(),
  'workspace-store:read': request(file, { args: ['filePath'] }).returns<unknown>(),
  'workspace-store:write': request(content, { args: ['filePath', 'data'] }).returns<void>(),

  /** Returns what the account has entered and neither saved nor discarded, or null if it has never entered anything. */
  'unsent-input:read': request(inputOwner).returns<Record<string, unknown> | null>(),
  /** Null removes an entry. */
  'unsent-input:write': request(
    inputOwner.extend({ changes: z.record(inputKey, z.unknown()) }),
  ).returns<void>(),
}
