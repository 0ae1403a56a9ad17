import { hash } from 'node:crypto'

const campaignParameter = /(?<=[?&])utm_(?:source|medium|campaign|term|content|id)=[^&]*/g

/**
 * Computes the legacy URL hash. Stored hashes depend on these exact steps, including their flaws. Matching uses the
 * canonical URL instead.
 */
export function computeUrlHash(url: string): string {
  const text = url
    .trim()
    .toLowerCase()
    .replace(/^http:\/\//, 'https://')
    .replace(/^https:\/\/www\./, 'https://')
    .replace(/#.*$/s, '')
    .replace(campaignParameter, '')
    .replaceAll('&&', '&')
    .replace(/([?&])&/g, '$1')
    .replaceAll('?&', '?')
    .replace(/&$/, '')
    .replace(/\?$/, '')
  return hash('sha256', text)
}
