import type { AnswerLine } from './answer-lines'
import type { Mention } from './names'
import { findOpinions, type Opinion } from './opinion-words'

type NameFinder = (text: string) => Mention[]

/** Whom the current part of the answer is about. */
interface Topic {
  ids: string[]
  level: number
  isDescribed: boolean
}

/** Gives each opinion of an answer to the products that it is about, as a reader would. */
export function attributeOpinions(lines: AnswerLine[], findNames: NameFinder) {
  const opinions = new Map<string, Opinion[]>()
  let topic: Topic | undefined
  for (const line of lines) {
    topic = topicAt(line, topic, findNames)
    for (const [id, opinion] of opinionsIn(line.text, topic?.ids ?? [], findNames))
      opinions.set(id, [...(opinions.get(id) ?? []), opinion])
  }
  return opinions
}

/** Text that speaks of products in general, or of the choice as a whole, again. */
const conclusion =
  /^(总的来说|总体|总之|综上|综合|如果|若|建议|最后|以上|选购|购买|小结|结论|提示|注意|需要注意|希望|无论)/

function topicAt(line: AnswerLine, topic: Topic | undefined, findNames: NameFinder): Topic | undefined {
  if (line.isTableRow) return
  if (line.level !== undefined) {
    const [first] = findNames(line.text)
    // "优点" under a product's heading still speaks of that product; the next heading of its rank doesn't.
    if (!first && topic && line.level > topic.level) return topic
    return { ids: first ? [first.id] : [], level: line.level, isDescribed: false }
  }
  const isNewParagraph = line.opensParagraph && !line.isIndented
  if (topic && isNewParagraph && (conclusion.test(line.text) || (isListItem(topic) && topic.isDescribed)))
    return
  return topic && { ...topic, isDescribed: true }
}

/** Under a heading, several paragraphs may follow; under a list item, one. */
const isListItem = ({ level }: Topic) => level > 6

/** Not where a number goes on, as in "1.2". */
const clauseEnd = /[。;!?]|[,.:](?!(?<=\d.)\d)/
const others = /(?<!比|比较|相比)(其他|其它|别的|同类|杂牌|市面上)/

function* opinionsIn(text: string, topic: string[], findNames: NameFinder): Generator<[string, Opinion]> {
  let subject = topic
  for (const clause of text.split(clauseEnd)) {
    const groups = groupMentions(clause, findNames(clause))
    subject = groups.find(({ role }) => role === 'subject')?.ids ?? subject
    const about = others.test(clause) && !groups.length ? [] : subject

    for (const { role } of groups) {
      if (role === 'better')
        for (const id of about) yield [id, { keyword: '逊色', isPositive: false, start: 0 }]
      if (role === 'worse')
        for (const id of about) yield [id, { keyword: '更出色', isPositive: true, start: 0 }]
    }
    for (const opinion of findOpinions(clause)) {
      const nearest = groups.findLast(
        ({ role, start }) => start < opinion.start && (role === 'subject' || role === 'better'),
      )
      for (const id of nearest?.ids ?? about) yield [id, opinion]
    }
  }
}

interface MentionGroup {
  ids: string[]
  start: number
  /** What the clause does with the names: speak of them, measure by them, or call them better or worse. */
  role: 'subject' | 'yardstick' | 'better' | 'worse'
}

const together = /^\s*(?:、|和|与|及|以及|或|\/|跟)\s*$/

/** Names that stand side by side ("A、B 和 C") share what is said of them. */
function groupMentions(clause: string, mentions: Mention[]): MentionGroup[] {
  const groups: MentionGroup[] = []
  let end = 0
  for (const { id, start, end: next } of mentions) {
    const before = clause.slice(end, start)
    const last = groups.at(-1)
    if (last && together.test(before)) last.ids.push(id)
    else groups.push({ ids: [id], start, role: roleOf(before, clause.slice(next)) })
    end = next
  }
  return groups
}

function roleOf(before: string, after: string): MentionGroup['role'] {
  if (/(不如|不及|比不上|逊于|逊色于)\s*$/.test(before)) return 'better'
  if (/(优于|胜过|强于|好于|领先于|超过)\s*$/.test(before)) return 'worse'
  if (/(比|比起|相较于|较之|相比于)\s*$/.test(before)) return 'yardstick'
  return /(与|和|跟|同)\s*$/.test(before) && /^\s*(相比|比较|比起来)/.test(after) ? 'yardstick' : 'subject'
}
