import { quotingError } from '../blocking-failures'

/**
 * Evaluates a workflow expression: paths into the run's state, literals, comparisons and logical operators.
 * Expressions are untrusted input, so they can access nothing else.
 */
export function evaluateExpression(expression: string, state: object): unknown {
  return read(expression, state, parser => parser.expression())
}

/** Returns the value at a path relative to the state, such as "data.answer". */
export function readStatePath(path: string, state: object): unknown {
  const fromState = path.startsWith('[') ? `state${path}` : `state.${path}`
  return read(fromState, state, parser => parser.path())
}

type Evaluate = (state: object) => unknown
type Combine = (left: Evaluate, right: Evaluate) => Evaluate

function read(text: string, state: object, parse: (parser: Parser) => Evaluate) {
  try {
    const parser = new Parser(text)
    const evaluate = parse(parser)
    parser.end()
    return evaluate(state)
  } catch (error) {
    throw quotingError`表达式无法计算（${(error as Error).message}）: ${text}`
  }
}

const compare =
  (holds: (a: any, b: any) => boolean): Combine =>
  (left, right) =>
  state =>
    holds(left(state), right(state))

/** Two numbers or two strings can be compared. A number and a string can be compared if the string is numeric. */
const order = (isInOrder: (a: any, b: any) => boolean) =>
  compare((a, b) => {
    const [x, y] = alike(a, b)
    return typeof x === typeof y && /^(number|string)$/.test(typeof x) && isInOrder(x, y)
  })

/** The operators from lowest to highest precedence. Those on one level are left-associative. */
const levels: Record<string, Combine>[] = [
  { '||': (left, right) => state => left(state) || right(state) },
  { '&&': (left, right) => state => left(state) && right(state) },
  {
    '===': compare((a, b) => a === b),
    '!==': compare((a, b) => a !== b),
    '==': compare(isLooselyEqual),
    '!=': compare((a, b) => !isLooselyEqual(a, b)),
  },
  {
    '<=': order((a, b) => a <= b),
    '>=': order((a, b) => a >= b),
    '<': order((a, b) => a < b),
    '>': order((a, b) => a > b),
  },
]

function isLooselyEqual(a: unknown, b: unknown) {
  const [x, y] = alike(a, b)
  return x === y || ((a ?? null) === null && (b ?? null) === null)
}

/** Converts a numeric string to a number when the other operand is a number. */
function alike(a: unknown, b: unknown): [unknown, unknown] {
  const numeric = (text: unknown) =>
    typeof text === 'string' && text.trim() && !Number.isNaN(Number(text)) ? Number(text) : text
  if (typeof a === 'number') return [a, numeric(b)]
  if (typeof b === 'number') return [numeric(a), b]
  return [a, b]
}

const patterns = {
  operator: /\|\||&&|===|!==|==|!=|<=|>=|<|>/y,
  not: /!(?!=)/y,
  open: /\(/y,
  close: /\)/y,
  number: /-?\d+(?:\.\d+)?(?![\p{L}\p{N}_$.])/uy,
  text: /"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'/suy,
  word: /[\p{L}_$][\p{L}\p{N}_$]*/uy,
  dot: /\./y,
  openIndex: /\[/y,
  index: /\d+/y,
  closeIndex: /\]/y,
}

const words: Record<string, Evaluate> = {
  true: () => true,
  false: () => false,
  null: () => null,
}

const escapes: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', v: '\v', 0: '\0' }
const unquoted = (text: string) =>
  text
    .slice(1, -1)
    .replace(/\\(?:u([\da-f]{4})|x([\da-f]{2})|(.))/gisu, (_, unicode, hex, character) =>
      character === undefined
        ? String.fromCharCode(Number.parseInt(unicode ?? hex, 16))
        : (escapes[character] ?? character),
    )

/** Compiles an expression into a function of the state, in one pass without backtracking. */
class Parser {
  #position = 0

  constructor(private readonly text: string) {}

  expression(level = 0): Evaluate {
    if (level === levels.length) return this.#prefixed()
    let left = this.expression(level + 1)
    for (let combine = this.#operatorOf(level); combine; combine = this.#operatorOf(level))
      left = combine(left, this.expression(level + 1))
    return left
  }

  end() {
    this.#skipBlanks()
    if (this.#position < this.text.length) this.#fail()
  }

  #operatorOf(level: number) {
    const start = this.#position
    const operator = this.#take('operator')
    const combine = operator && levels[level][operator]
    if (!combine) this.#position = start
    return combine || undefined
  }

  #prefixed(): Evaluate {
    if (!this.#take('not')) return this.#operand()
    const value = this.#prefixed()
    return state => !value(state)
  }

  #operand(): Evaluate {
    if (this.#take('open')) {
      const inner = this.expression()
      this.#require('close')
      return inner
    }
    const number = this.#take('number')
    if (number !== undefined) return () => Number(number)
    const text = this.#take('text')
    if (text !== undefined) return () => unquoted(text)
    return this.path()
  }

  path(): Evaluate {
    const word = this.#require('word')
    if (Object.hasOwn(words, word)) return words[word]
    if (word !== 'state') throw new Error(`未知的名称 ${word}`)
    const members: (string | number)[] = []
    for (let member = this.#member(); member !== undefined; member = this.#member()) members.push(member)
    return state => members.reduce(memberOf, state as unknown)
  }

  #member() {
    if (this.#take('dot')) return this.#require('word')
    if (!this.#take('openIndex')) return
    const index = this.#take('index')
    const member = index === undefined ? unquoted(this.#require('text')) : Number(index)
    this.#require('closeIndex')
    return member
  }

  #require(kind: keyof typeof patterns): string {
    return this.#take(kind) ?? this.#fail()
  }

  #take(kind: keyof typeof patterns): string | undefined {
    this.#skipBlanks()
    const pattern = patterns[kind]
    pattern.lastIndex = this.#position
    const [found] = pattern.exec(this.text) ?? []
    if (found !== undefined) this.#position += found.length
    return found
  }

  #skipBlanks() {
    while (/\s/.test(this.text[this.#position] ?? '')) this.#position++
  }

  #fail(): never {
    throw new Error(
      this.#position < this.text.length ? `第 ${this.#position + 1} 个字符处无法识别` : '不完整',
    )
  }
}

/** Reads only own properties, never inherited ones. */
function memberOf(value: any, member: string | number): unknown {
  if (value === undefined || value === null) throw new Error(`${member} 的上一级没有值`)
  if (member === 'length' && (typeof value === 'string' || Array.isArray(value))) return value.length
  if (Array.isArray(value)) return typeof member === 'number' ? value[member] : undefined
  return typeof value === 'object' && Object.hasOwn(value, member) ? value[member] : undefined
}
