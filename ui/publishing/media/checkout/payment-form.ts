import { escapeHtml } from '../../../../common/escape-html'

/**
 * Builds the frame's document from the first form of the provider's markup: its action, its method and its named
 * fields. The frame starts with the window's own origin, so no foreign markup may get into it. Returns undefined
 * if there is no form or if it leads anywhere but to one of `allowedOrigins`.
 */
export function buildPaymentDocument(providerHtml: string, allowedOrigins: readonly string[]) {
  // A parsed document is inert: it runs no script and loads nothing.
  const form = new DOMParser().parseFromString(providerHtml, 'text/html').querySelector('form')
  if (!form) return
  // A field hides the form's property of the same name.
  const attribute = (name: string) => Element.prototype.getAttribute.call(form, name)?.trim() ?? ''
  // Some replies carry the address between back-quotes.
  const action = attribute('action')
    .replace(/^`(.*)`$/s, '$1')
    .trim()
  if (!URL.canParse(action) || !allowedOrigins.some(pattern => matchesOrigin(new URL(action), pattern)))
    return

  const method = attribute('method').toLowerCase() === 'post' ? 'post' : 'get'
  const fields = [...new FormData(form)].map(([name, value]) =>
    typeof value === 'string'
      ? `<input type="hidden" name="${escapeHtml(name)}" value="${escapeHtml(value)}">`
      : '',
  )
  return `<form action="${escapeHtml(action)}" method="${method}">${fields.join('')}</form>`
}

/** A pattern is an origin, or "https://*." and a domain for every host below it. */
function matchesOrigin(url: URL, pattern: string) {
  const [scheme, domain] = pattern.split('//*')
  return domain ? url.protocol === scheme && url.host.endsWith(domain) : url.origin === pattern
}
