// DeepSeek sometimes writes its tool calls into the answer, in the markup of its own prompts, and ends it normally.

import { parseJson } from '../../common/parse-json'

const MARK = '[|｜‖]+DSML[|｜‖]+\\s*'
const START = new RegExp(`<${MARK}`)
/** Also matches what may be the beginning of the markup at the end of a piece. */
const POSSIBLE_START = new RegExp(`<${MARK}|<[|｜‖]*(D(S(ML?)?)?)?$`)
const CALLS = new RegExp(`<${MARK}invoke name="([^"]+)"\\s*>(.*?)</${MARK}invoke>`, 'gs')
const PARAMETERS = new RegExp(
  `<${MARK}parameter name="([^"]+)"(?: string="(\\w+)")?\\s*>(.*?)</${MARK}parameter>`,
  'gs',
)

export const hasLeakedCalls = (text: string) => START.test(text)

/** Keeps leaked calls out of an answer that arrives in pieces. */
export class LeakedCalls {
  #held = ''

  /** Returns the text without the calls, which may begin at the end of a piece. */
  read(piece: string, isLast: boolean): string {
    const text = this.#held + piece
    const start = text.search(isLast ? START : POSSIBLE_START)
    this.#held = start < 0 ? '' : text.slice(start)
    return start < 0 ? text : text.slice(0, start)
  }

  get isFound() {
    return hasLeakedCalls(this.#held)
  }

  /** Returns the complete calls in the usual form. */
  parse() {
    return [...this.#held.matchAll(CALLS)].map(([, name, body]) => {
      const parameters = [...body.matchAll(PARAMETERS)].map(([, name, isText, value]) => [
        name,
        isText === 'false' ? (parseJson(value) ?? value) : value,
      ])
      const json = parameters.length ? JSON.stringify(Object.fromEntries(parameters)) : body.trim() || '{}'
      return { type: 'function', function: { name, arguments: json } }
    })
  }
}
