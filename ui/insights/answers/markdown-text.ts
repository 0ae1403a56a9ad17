/** Returns the address to open, or undefined for anything that is not a web address. */
export function toWebAddress(address: string) {
  if (address.startsWith('//')) return `https:${address}`
  return /^https?:\/\//i.test(address) ? address : undefined
}

/** Removes the most common Markdown marks from the start of an answer, for showing it as a line of plain text. */
export const stripMarkdown = (markdown: string) =>
  markdown
    .replace(/^[ \t]*(#{1,6}\s|[-*+>]\s|[-|: ]{3,}$)/gm, '')
    .replace(/!?\[([^\]]{0,1000})\]\([^)]*\)?/g, '$1')
    .replace(/\*\*|`/g, '')
    .replace(/^[ \t]*\|.*/gm, row => row.replaceAll('|', ' '))
