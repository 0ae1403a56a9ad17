// DeepSeek and Doubao sometimes write tool calls into the answer, in the markup of their own prompts, and end it normally.

import { parseJson } from '../../common/parse-json'

const DSML = '[|｜‖]+DSML[|｜‖]+\\s*'
const START = new RegExp(`<(${DSML}|seed:tool_call>)`)
/** Also matches what may be the beginning of the markup at the end of a piece. */
const POSSIBLE_START = new RegExp(`${START.source}|<[^\\s<>]{0,16}$`)
const CALLS = new RegExp(`<(${DSML})?(invoke|function) name="([^"]+)"\\s*>(.*?)</\\1\\2>`, 'gs')
const PARAMETERS = new RegExp(
  `<(${DSML})?parameter name="([^"]+)"( string="false")?[^>]*>(.*?)</\\1parameter>`,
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
    return [...this.#held.matchAll(CALLS)].map(([, , , name, body]) => {
      const parameters = [...body.matchAll(PARAMETERS)].map(([, , name, isJson, value]) => [
        name,
        isJson ? (parseJson(value) ?? value) : value,
      ])
      const json = parameters.length ? JSON.stringify(Object.fromEntries(parameters)) : body.trim() || '{}'
      return { type: 'function', function: { name, arguments: json } }
    })
  }
}
