import type { AnswerLine } from './answer-lines'
import type { Mention } from './names'
import { findOpinions, isVerdictLabel, type Opinion } from './opinion-words'

type NameFinder = (text: string) => Mention[]

/** The products that the current section of the answer is about. */
interface Topic {
  ids: string[]
  level: number
  isDescribed: boolean
}

/** Assigns each opinion in an answer to the products that it is about. */
export function attributeOpinions(lines: AnswerLine[], findNames: NameFinder) {
  const opinions = new Map<string, Opinion[]>()
  let topic: Topic | undefined
  let lastNamed: string[] = []
  let header: string[] | undefined
  for (const line of lines) {
    const cells = line.cells?.map(cell => cell.normalize('NFKC'))
    header = cells && (header ?? cells)
    const text = line.text.normalize('NFKC')
    const names = findNames(text)
    topic = topicAt(line, topic, names, lastNamed)
    lastNamed = names.length ? [names[0].id] : lastNamed
    const found =
      cells && header
        ? opinionsInRow(cells, header, findNames)
        : opinionsIn(text, topic?.ids ?? [], findNames)
    for (const [id, opinion] of found) opinions.set(id, [...(opinions.get(id) ?? []), opinion])
  }
  return opinions
}

/** Openings of a paragraph that returns to products in general or to the choice as a whole. */
const conclusion =
  /^(总的来说|总体|总之|综上|综合|如果|若|建议|最后|以上|选购|购买|小结|结论|提示|注意|需要注意|希望|无论|不管)/

function topicAt(
  line: AnswerLine,
  topic: Topic | undefined,
  [first]: Mention[],
  lastNamed: string[],
): Topic | undefined {
  if (line.cells) return
  if (line.level !== undefined) {
    // Everything under a product's heading is about that product, up to the next heading of the same level.
    if (!first && topic && line.level > topic.level) return topic
    const ids = first ? [first.id] : isVerdictLabel(line.text) ? lastNamed : []
    return { ids, level: line.level, isDescribed: false }
  }
  const isNewParagraph = line.opensParagraph && !line.isIndented
  if (topic && isNewParagraph && (conclusion.test(line.text) || (isListItem(topic) && topic.isDescribed)))
    return
  return topic && { ...topic, isDescribed: true }
}

/** Under a heading, several paragraphs may follow; under a list item, one. */
const isListItem = ({ level }: Topic) => level > 6

/** Punctuation inside a number, as in "1.2", doesn't end a clause. */
const clauseEnd = /[。;!?]|[,.:](?!(?<=\d.)\d)/g
const others = /(?<!比|比较|相比)(其他|其它|别的|同类|杂牌|市面上)/

/** Punctuation inside a name, as in "Dr.Martens", doesn't end a clause either. */
function clausesOf(text: string, names: Mention[]) {
  const ends = Array.from(text.matchAll(clauseEnd), ({ index }) => index).filter(
    index => !names.some(({ start, end }) => start <= index && index < end),
  )
  return [...ends, text.length].map((end, i) => text.slice(i && ends[i - 1] + 1, end))
}

function* opinionsIn(text: string, topic: string[], findNames: NameFinder): Generator<[string, Opinion]> {
  let subject = topic
  for (const clause of clausesOf(text, findNames(text))) {
    const groups = groupMentions(clause, findNames(clause))
    subject = groups[0]?.ids ?? subject
    const about = others.test(clause) && !groups.length ? [] : subject
    for (const opinion of findOpinions(clause)) {
      const nearest = groups.findLast(({ start }) => start < opinion.start)
      for (const id of nearest?.ids ?? about) yield [id, opinion]
    }
  }
}

/** A cell is about the product that heads its column or, failing that, its row. */
function* opinionsInRow(cells: string[], header: string[], findNames: NameFinder) {
  const idsIn = (cell = '') => findNames(cell).map(({ id }) => id)
  const rowIds = cells.map(idsIn).find(ids => ids.length) ?? []
  const hasProductColumns = header.slice(1).some(cell => idsIn(cell).length)
  for (const [i, cell] of cells.entries()) {
    // "大" means nothing without its label "噪音".
    const label = (hasProductColumns ? cells[0] : header[i]) ?? ''
    const needsLabel = !findOpinions(cell).length && !findOpinions(label).length && !isVerdictLabel(label)
    yield* opinionsIn(
      needsLabel ? label + cell : cell,
      hasProductColumns ? idsIn(header[i]) : rowIds,
      findNames,
    )
  }
}

interface MentionGroup {
  ids: string[]
  start: number
}

const together = /^\s*(?:、|和|与|及|以及|或|\/|跟)\s*$/
/** A name after one of these words is only the point of comparison, not the subject. */
const comparing =
  /(比|比起|相较于|较之|相比于|不如|不及|比不上|逊于|逊色于|优于|胜过|强于|好于|领先于|超过)\s*$/

/** Returns the subjects of a clause. Names in a list ("A、B 和 C") share what is said of them. */
function groupMentions(clause: string, mentions: Mention[]): MentionGroup[] {
  const groups: MentionGroup[] = []
  let end = 0
  for (const { id, start, end: next } of mentions) {
    const before = clause.slice(end, start)
    const isYardstick =
      comparing.test(before) ||
      (/(与|和|跟|同)\s*$/.test(before) && /^\s*(相比|比起来)/.test(clause.slice(next)))
    if (!isYardstick && groups.length && together.test(before)) groups.at(-1)!.ids.push(id)
    else if (!isYardstick) groups.push({ ids: [id], start })
    end = next
  }
  return groups
}
