import querystring from 'node:querystring'
import type { Connection } from './protocol'

/** The proxies that the environment names. */
const proxies = ['http_proxy', 'https_proxy', 'all_proxy']
  .flatMap(name => process.env[name] || process.env[name.toUpperCase()] || [])
  .map(address => URL.parse(address.includes('://') ? address : `http://${address}`))

/**
 * Some desktops, such as GNOME, have settings for proxies, and there the engine ignores the environment's. Xfce has no
 * such settings.
 */
export const proxyVariables: NodeJS.ProcessEnv = proxies.length ? { XDG_CURRENT_DESKTOP: 'XFCE' } : {}

/** The names and passwords in the proxies' addresses, by origin. The engine itself ignores them. */
const logins = new Map<string, { username: string; password: string }>()
for (const proxy of proxies) {
  if (!proxy?.username) continue
  const [username, password] = [proxy.username, proxy.password].map(querystring.unescape)
  logins.set(proxy.origin, { username, password })
}

export const proxiesWithLogin = [...logins.keys()]

/**
 * Answers the proxies that ask for a password. This intercepts every request and not only documents: when a document
 * comes from the cache, the first request to reach the proxy may be one for a picture.
 */
export function logInToProxies({ browser }: Connection) {
  if (!logins.size) return
  const answered = new Set<string>()
  browser.on('Fetch.requestPaused', ({ requestId }) => {
    browser.send('Fetch.continueRequest', { requestId }).catch(() => {})
  })
  browser.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
    // A proxy that refuses the password asks again.
    const login = answered.has(requestId) ? undefined : logins.get(authChallenge.origin)
    answered.add(requestId)
    const authChallengeResponse = { response: login ? 'ProvideCredentials' : 'CancelAuth', ...login } as const
    browser.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {})
  })
  browser.send('Fetch.enable', { handleAuthRequests: true }).catch(() => {})
}
