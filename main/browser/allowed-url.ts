/** Only web pages are shown, and the blank one. */
export function isBrowserNavigationAllowed(url: string): boolean {
  if (url.trim() === 'about:blank') return true
  return URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol)
}
