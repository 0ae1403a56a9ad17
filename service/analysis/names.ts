interface Candidate {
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

/** Returns a function that finds every mention of a candidate. Where names overlap, the longest one wins. */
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
    [...text.matchAll(pattern)].flatMap(match => {
      const { id } = names[match.findIndex((group, i) => i > 0 && group !== undefined) - 1]
      const [start, end] = [match.index, match.index + match[0].length]
      const [before, after] = [text.slice(Math.max(0, start - 6), start), text.slice(end, end + 6)]
      return isEverydayUse(before, match[0], after) ? [] : { id, start, end }
    })
}

const modelLine = '(?:pro|max|plus|ultra|mini|mate|find|note|reno)(?![a-z]{2})'

const sign = "[-‐–—'’.·•・]"
/** Joins two words of a name. After a number, as in "7-11", it has a meaning. */
const joint = new RegExp(`(?<=[^\\d\\s]\\s*)${sign}(?=.)`)

/**
 * Spaces are optional between letters, digits and other scripts, and so are joints: answers also write "SK-II" as
 * "SKII" and "A.O.史密斯" as "A.O. 史密斯". A Latin name can be followed directly by a model ("vivoX200"), but isn't
 * found inside another word ("Arc" in "search") or number ("C3" in "C30").
 */
function patternOf(name: string) {
  // In a name as short as "I.T", only the sign tells it from an ordinary word.
  const words = (name.length > 3 ? name.split(joint) : [name]).map(word => {
    const pieces = word.match(/[A-Za-z]+|\d+|[^A-Za-z\d\s]+/g) ?? []
    return pieces.map(piece => piece.replace(/[.*+?^${}()|[\]\\/]/g, '\\$&')).join('\\s*')
  })
  const body = words.join(`(?:\\s*${sign})?\\s*`)
  const start = /^[a-z\d]/i.test(name) ? '(?<![a-z\\d])' : ''
  const modelNumber = /\d$/.test(name) ? '' : '|[a-z]?\\d'
  const end = /[a-z\d]$/i.test(name) ? `(?=$|[^a-z\\d]|${modelLine}${modelNumber})` : ''
  return start + body + end
}

const segmenter = new Intl.Segmenter('zh', { granularity: 'word' })

/** Words of one character that often precede a name, and that the dictionary then joins to it ("和美|的"). */
const leadingWord = /^[和与跟同及或比像如选买用看是有在对从把被给但而的了]$/

/** Brand names that are also common adjectives, and the contexts in which they are meant as adjectives. */
const adjectives = ['理想', '完美', '得力', '自然', '安心', '经典', '健康', '放心']
const beforeAdjective = /(很|最|更|较|挺|太|不|够|非常|十分|相当|并非|近乎|堪称|效果|表现)$/
const afterAdjective =
  /^(之选|选择|状态|情况|地|的(?!\s*[A-Za-z]|续航|售后|服务|价格|口碑|销量|质量|做工|产品|车|新|优|缺))/

/** Tells whether the characters of a short Chinese name belong to ordinary words here. */
function isEverydayUse(before: string, name: string, after: string) {
  // Longer names hardly ever occur by accident.
  if (!/^\p{Script=Han}{1,2}$/u.test(name)) return false
  if (adjectives.includes(name) && (beforeAdjective.test(before) || afterAdjective.test(after))) return true
  const { index, segment } = segmenter.segment(before + name + after).containing(before.length)!
  // A word that begins inside the name proves nothing: the dictionary splits unknown names freely ("砚|光照").
  if (index === before.length) return segment.length > name.length
  return !leadingWord.test(before.slice(index))
}
