import type { AnswerLine } from './answer-lines'
import type { Mention } from './names'
import { findOpinions, isVerdictLabel, type Opinion } from './opinion-words'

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
  let lastNamed: string[] = []
  for (const line of lines) {
    const text = line.text.normalize('NFKC')
    const names = findNames(text)
    topic = topicAt(line, topic, names, lastNamed)
    lastNamed = names.length ? [names[0].id] : lastNamed
    for (const [id, opinion] of opinionsIn(text, topic?.ids ?? [], findNames))
      opinions.set(id, [...(opinions.get(id) ?? []), opinion])
  }
  return opinions
}

/** Text that speaks of products in general, or of the choice as a whole, again. */
const conclusion =
  /^(总的来说|总体|总之|综上|综合|如果|若|建议|最后|以上|选购|购买|小结|结论|提示|注意|需要注意|希望|无论|不管)/

function topicAt(
  line: AnswerLine,
  topic: Topic | undefined,
  [first]: Mention[],
  lastNamed: string[],
): Topic | undefined {
  if (line.isTableRow) return
  if (line.level !== undefined) {
    // What stands under a product's heading speaks of that product; the next heading of its rank doesn't.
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

/** Not where a number goes on, as in "1.2". */
const clauseEnd = /[。;!?]|[,.:](?!(?<=\d.)\d)/
const others = /(?<!比|比较|相比)(其他|其它|别的|同类|杂牌|市面上)/

function* opinionsIn(text: string, topic: string[], findNames: NameFinder): Generator<[string, Opinion]> {
  let subject = topic
  for (const clause of text.split(clauseEnd)) {
    const groups = groupMentions(clause, findNames(clause))
    subject = groups[0]?.ids ?? subject
    const about = others.test(clause) && !groups.length ? [] : subject
    for (const opinion of findOpinions(clause)) {
      const nearest = groups.findLast(({ start }) => start < opinion.start)
      for (const id of nearest?.ids ?? about) yield [id, opinion]
    }
  }
}

interface MentionGroup {
  ids: string[]
  start: number
}

const together = /^\s*(?:、|和|与|及|以及|或|\/|跟)\s*$/
/** A name after these only measures the one that the clause is about. */
const comparing =
  /(比|比起|相较于|较之|相比于|不如|不及|比不上|逊于|逊色于|优于|胜过|强于|好于|领先于|超过)\s*$/

/** Whom a clause speaks of. Names that stand side by side ("A、B 和 C") share what is said of them. */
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
