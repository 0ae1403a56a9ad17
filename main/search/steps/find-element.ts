import { log } from '../../base/log'
import type { InteractiveElement, PageSnapshot } from '../../browser-scripts/snapshot'

/** The ways in which a step can identify its element. */
interface Locators {
  selector?: string | readonly string[]
  ref?: string
  /** Regular expressions that are matched against the elements' texts, ignoring case. */
  textMatch?: string | readonly string[]
  role?: string
  tag?: string
  /** A regular expression. It applies only together with a tag. */
  placeholder?: string
}

const LOGGED_TEXTS = 20

/** Returns the element found by the first locator that matches. */
export function findElement(
  { interactiveElements: elements }: PageSnapshot,
  { selector = [], ref, textMatch = [], role, tag, placeholder }: Locators,
): { ref: string; element: InteractiveElement } | null {
  const firstOf = (
    sources: string | readonly string[],
    find: (source: string) => InteractiveElement | undefined,
  ) => {
    for (const source of [sources].flat()) {
      const found = source && find(source)
      if (found) return found
    }
  }
  const found =
    firstOf(selector, source => elements.find(element => matchesSelector(element, source))) ||
    (ref && elements.find(element => element.ref === ref)) ||
    firstOf(textMatch, source => findByText(elements, source)) ||
    (role && elements.find(element => element.role === role)) ||
    (tag && placeholder && findByPlaceholder(elements, tag, placeholder)) ||
    (tag && elements.find(element => element.tag === tag))
  return found ? { ref: found.ref, element: found } : null
}

function findByText(elements: readonly InteractiveElement[], source: string) {
  const pattern = new RegExp(source, 'i')
  const texts = elements.map(({ text }) => text).filter(Boolean)
  log.info(`[findElement] Looking for ${pattern} in`, texts.slice(0, LOGGED_TEXTS))
  const found = elements.find(({ text }) => pattern.test(text ?? ''))
  if (found) log.info(`[findElement] ${pattern} found:`, found.ref, found.text)
  else log.warn(`[findElement] ${pattern} found nothing`)
  return found
}

function findByPlaceholder(elements: readonly InteractiveElement[], tag: string, source: string) {
  const pattern = new RegExp(source, 'i')
  return elements.find(element => element.tag === tag && pattern.test(element.placeholder ?? ''))
}

/** Supports compound selectors of tag, ids, classes and attributes, but no combinators, lists or pseudo-classes. */
export function matchesSelector(element: InteractiveElement, selector: string): boolean {
  const tokens = selector
    .split(/([.#[\]])/)
    .map(token => token.trim())
    .filter(Boolean)
  if (!tokens.length) return false
  while (tokens.length) if (!matchesNext(element, tokens)) return false
  return true
}

/** Consumes one condition from the tokens and tests it. A prefix without a name imposes no condition. */
function matchesNext(element: InteractiveElement, tokens: string[]): boolean {
  const token = tokens.shift()!
  switch (token) {
    case ']':
      return true
    case '#':
      return !tokens.length || element.id === tokens.shift()
    case '.':
      return !tokens.length || wordsOf(element.className ?? '').includes(tokens.shift()!)
    case '[': {
      const end = tokens.indexOf(']')
      const expression = tokens.splice(0, end < 0 ? tokens.length : end + 1)
      return matchesAttribute(element.attributes, expression.filter(part => part !== ']').join(''))
    }
    default:
      return element.tag === token
  }
}

const wordsOf = (text: string) => text.split(/\s+/)

const operators: Record<string, (value: string, wanted: string) => boolean> = {
  '=': (value, wanted) => value === wanted,
  '~=': (value, wanted) => wordsOf(value).includes(wanted),
  '|=': (value, wanted) => value === wanted || value.startsWith(`${wanted}-`),
  '^=': (value, wanted) => value.startsWith(wanted),
  '$=': (value, wanted) => value.endsWith(wanted),
  '*=': (value, wanted) => value.includes(wanted),
}
const attributeTest = /^([\w-]+)([~|^$*]?=)(?:"(.+)"|'(.+)'|([\w\-\u4e00-\u9fff]+))$/

function matchesAttribute(attributes: Record<string, string>, expression: string): boolean {
  if (/^[\w-]+$/.test(expression)) return Object.hasOwn(attributes, expression)
  const [, name, operator, ...values] = attributeTest.exec(expression) ?? []
  return !name || operators[operator](attributes[name] ?? '', values.find(Boolean)!)
}
