import { hash } from 'node:crypto'

const campaignParameter = /(?<=[?&])utm_(?:source|medium|campaign|term|content|id)=[^&]*/g

/**
 * The older value by which one page's addresses coincide. Stored hashes depend on these very steps, flaws included;
 * matching goes by the canonical address.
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
