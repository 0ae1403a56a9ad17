export interface Candidate {
  id: string
  name: string
  aliases: string[]
}

export interface Mention {
  id: string
  start: number
  end: number
}

const MIN_ALIAS_LENGTH = 2
const latin = '[A-Za-z0-9]'

/** Finds every place where a text names a candidate; where names overlap, the longest one stands. */
export function nameFinder(candidates: readonly Candidate[]): (text: string) => Mention[] {
  const names = candidates.flatMap(({ id, name, aliases }) =>
    [name, ...aliases.filter(alias => alias.trim().length >= MIN_ALIAS_LENGTH)]
      .map(text => text.normalize('NFKC').trim())
      .filter(Boolean)
      .map(text => ({ id, text })),
  )
  if (!names.length) return () => []
  names.sort((a, b) => b.text.length - a.text.length)
  const pattern = new RegExp(names.map(({ text }) => `(${patternOf(text)})`).join('|'), 'giu')
  return text =>
    [...text.matchAll(pattern)].map(match => {
      const { id } = names[match.findIndex((group, i) => i > 0 && group !== undefined) - 1]
      return { id, start: match.index, end: match.index + match[0].length }
    })
}

/** Blanks may be left out or added where scripts meet; "Arc" is not part of "search". */
function patternOf(name: string) {
  const pieces = name.match(/[A-Za-z0-9]+|[^A-Za-z0-9\s]+/g) ?? []
  const body = pieces.map(piece => piece.replace(/[.*+?^${}()|[\]\\/-]/g, '\\$&')).join('\\s*')
  const startsLatin = /^[A-Za-z0-9]/.test(name)
  const endsLatin = /[A-Za-z0-9]$/.test(name)
  return `${startsLatin ? `(?<!${latin})` : ''}${body}${endsLatin ? `(?!${latin})` : ''}`
}
