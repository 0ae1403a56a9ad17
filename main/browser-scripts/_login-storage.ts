import { hasAnyOf } from './_page-text'

/** CSRF and analytics cookies, which anonymous visitors also get. */
const visitorCookies = 'xsrf csrf slardar _s_v_web_id distinctid itrace cna xlly_s isg tfstk b-user-id'.split(
  ' ',
)
const sessionCookies = 'token sid sess auth jwt access refresh'.split(' ')
const storedSessionKeys = 'token user auth session'.split(' ')

/** Returns the page's cookies that are visible to scripts. */
export function readCookies(): Map<string, string> {
  const pairs = document.cookie
    .split(';')
    .filter(pair => pair.includes('='))
    .map(pair => {
      const [name, ...value] = pair.split('=')
      return [name.trim(), value.join('=').trim()] as const
    })
  return new Map(pairs)
}

export const hasSessionCookie = (cookies: Map<string, string>) =>
  [...cookies].some(([name, value]) => {
    const lower = name.toLowerCase()
    return value !== '' && !hasAnyOf(lower, visitorCookies) && hasAnyOf(lower, sessionCookies)
  })

/** Returns undefined if the page has no access to storage. */
export function readStorage<T>(read: (storage: Storage) => T): T | undefined {
  try {
    return read(localStorage)
  } catch {
    return undefined
  }
}

export const hasStoredSession = () =>
  readStorage(storage => Object.keys(storage).some(key => hasAnyOf(key, storedSessionKeys))) ?? false
