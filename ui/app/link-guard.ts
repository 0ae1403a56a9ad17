/** Link schemes that the system or the page's own code handles. */
const ownWay = ['mailto:', 'tel:', 'blob:', 'velmora:']

/** Stops links from navigating the page: web URLs open in the system browser, and dead links are blocked. */
export function setupGlobalRoutingGuard() {
  document.addEventListener('click', event => {
    if (event.button !== 0 || event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return
    if (event.defaultPrevented || !(event.target instanceof Element)) return
    const href = event.target.closest('a')?.getAttribute('href')
    if (!href) return
    const scheme = /^[a-z]+:/i.exec(href)?.[0].toLowerCase()
    if (scheme && ownWay.includes(scheme)) return
    event.preventDefault()
    if (scheme === 'http:' || scheme === 'https:') window.open(href, '_blank', 'noopener,noreferrer')
    else console.warn('[routing-guard] Intercepted and blocked invalid non-protocol link navigation:', href)
  })
}
