/*
 * Starts a local test server, stores an access token for an account in a temporary folder, and
 * times 1000 calls through the service client against 1000 plain fetches that send the same token.
 * Calls run one after another, and the best of four rounds counts for each kind.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setActiveAccountId } from '../main/accounts/active-account'
import { authenticatedFetchJson } from '../main/accounts/service-client'
import { TokenStore } from '../main/accounts/token-store'
import { report } from './support/report'
import { startTestServer } from './support/test-server'

const CALLS = 1000

/** Measures an authenticated service call against a bare request with the same header. */
export default async function serviceCalls() {
  const folder = await mkdtemp(join(tmpdir(), 'bench-calls-'))
  const { url, stop } = await startTestServer()
  // `exp` counts seconds, hence the division by 1000. It lies an hour ahead, so the token does not
  // expire during the run.
  const claims = Buffer.from(JSON.stringify({ exp: Date.now() / 1000 + 3600 })).toString('base64url')
  const token = `head.${claims}.signature`
  // The account and its token are stored under the same folder that the service call receives as
  // `userDataPath`.
  setActiveAccountId(folder, 'account')
  new TokenStore(folder, 'account').setAccessToken(token, 3600)

  const calls = {
    'service call': () => authenticatedFetchJson(url, { userDataPath: folder }),
    'bare fetch': async () => (await fetch(url, { headers: { Authorization: `Bearer ${token}` } })).json(),
  }
  const best: Record<string, number> = {}
  // Alternate between the two, so that neither benefits more from warm-up.
  for (let round = 0; round < 4; round++)
    for (const [name, call] of Object.entries(calls)) {
      const start = performance.now()
      for (let i = 0; i < CALLS; i++) await call()
      // The first round compares with `Infinity`, so its time is kept until a faster round
      // replaces it.
      best[name] = Math.min(best[name] ?? Infinity, performance.now() - start)
    }
  for (const [name, ms] of Object.entries(best))
    report(name, `${ms.toFixed(0)} ms for ${CALLS}, ${(ms / CALLS).toFixed(3)} ms each`)
  await stop()
  await rm(folder, { recursive: true })
}
