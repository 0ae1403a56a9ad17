import type { WindowEvents } from '../../common/ipc/events'
import type { Off, Partition } from '../../runtime/types'
import { log } from '../base/log'

type SignInChange = WindowEvents['browser:authChanged']

/** Tells when a sign-in to one of the publishing platforms may have begun or ended: its cookies changed. */
export class PlatformSignIns {
  /** From a platform's host to its code; empty until the platforms are known. */
  #platformDomainMap = new Map<string, string>()

  setPlatforms(platforms: readonly { code: string; host?: string }[]) {
    this.#platformDomainMap = new Map(platforms.flatMap(({ host, code }) => (host ? [[host, code]] : [])))
  }

  /** Called once: the partition outlives every window. */
  watch(partition: Partition, onChange: (change: SignInChange) => void): Off {
    return partition.onCookieChanged(({ cookie, removed }) => {
      const platform = this.#findPlatform(cookie.domain)
      if (!platform) return
      log.debug(`[browser] Cookie of ${platform} changed:`, cookie.name, removed)
      onChange({ platform, domain: cookie.domain, removed })
    })
  }

  /** Where several hosts match, the longest says most. */
  #findPlatform(cookieDomain: string): string | undefined {
    let found = ''
    if (cookieDomain)
      for (const host of this.#platformDomainMap.keys())
        if (host.length > found.length && cookieDomainMatches(cookieDomain, host)) found = host
    return this.#platformDomainMap.get(found)
  }
}

/** One is the other, or a domain below it. */
export function cookieDomainMatches(cookieDomain: string, host: string) {
  const [a, b] = [cookieDomain, host].map(domain => domain.replace(/^\./, ''))
  return a === b || a.endsWith(`.${b}`) || b.endsWith(`.${a}`)
}
