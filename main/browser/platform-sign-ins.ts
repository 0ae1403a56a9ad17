import type { WindowEvents } from '../../common/ipc/events'
import type { Off, Partition } from '../../runtime/types'
import { log } from '../base/log'

type SignInChange = WindowEvents['browser:authChanged']

/** Watches the cookies of the publishing platforms and reports when a sign-in may have started or ended. */
export class PlatformSignIns {
  /** Maps a platform's host to its code. It is empty until the platforms are loaded. */
  #platformDomainMap = new Map<string, string>()

  setPlatforms(platforms: readonly { code: string; host?: string }[]) {
    this.#platformDomainMap = new Map(platforms.flatMap(({ host, code }) => (host ? [[host, code]] : [])))
  }

  /** Call this only once, because the partition outlives every window. */
  watch(partition: Partition, onChange: (change: SignInChange) => void): Off {
    return partition.onCookieChanged(({ cookie, removed }) => {
      const platform = this.#findPlatform(cookie.domain)
      if (!platform) return
      log.debug(`[browser] Cookie of ${platform} changed:`, cookie.name, removed)
      onChange({ platform, domain: cookie.domain, removed })
    })
  }

  /** When several hosts match, the longest one wins. */
  #findPlatform(cookieDomain: string): string | undefined {
    let found = ''
    if (cookieDomain)
      for (const host of this.#platformDomainMap.keys())
        if (host.length > found.length && cookieDomainMatches(cookieDomain, host)) found = host
    return this.#platformDomainMap.get(found)
  }
}

/** Returns whether the two domains are equal or one is a subdomain of the other. */
function cookieDomainMatches(cookieDomain: string, host: string) {
  const [a, b] = [cookieDomain, host].map(domain => domain.replace(/^\./, ''))
  return a === b || a.endsWith(`.${b}`) || b.endsWith(`.${a}`)
}
