import { randomInt } from 'node:crypto'

const SOLVED_FOR_MS = 10 * 60_000

/** A captcha of four digits. Once it is solved, it isn't shown again for a while. */
export class Captcha {
  readonly #expected = new Map<string, string>()
  readonly #solvedAt = new Map<string, number>()

  readonly #now: () => number

  constructor(now: () => number) {
    this.#now = now
  }

  isSolved(accountId: string) {
    return this.#now() - (this.#solvedAt.get(accountId) ?? -Infinity) < SOLVED_FOR_MS
  }

  /** Returns a new picture and invalidates the previous one. */
  draw(accountId: string): string {
    const digits = Array.from({ length: 4 }, () => randomInt(10))
    this.#expected.set(accountId, digits.join(''))
    const glyphs = digits.map((digit, i) => {
      const place = `translate(${28 + i * 36} ${44 + randomInt(-6, 7)}) rotate(${randomInt(-24, 25)})`
      return `<text transform="${place}" text-anchor="middle">${digit}</text>`
    })
    const lines = Array.from(
      { length: 4 },
      () => `<path d="M0 ${randomInt(64)} Q80 ${randomInt(64)} 164 ${randomInt(64)}"/>`,
    )
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 164 64" width="164" height="64">
      <rect width="164" height="64" fill="#e9eeee"/>
      <g fill="none" stroke="#7a8990" stroke-width="1.5">${lines.join('')}</g>
      <g fill="#15202b" font-family="monospace" font-size="36" font-weight="700">${glyphs.join('')}</g>
    </svg>`
    return `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`
  }

  solve(accountId: string, answer: string): boolean {
    const right = answer.trim() === this.#expected.get(accountId)
    this.#expected.delete(accountId)
    if (right) this.#solvedAt.set(accountId, this.#now())
    return right
  }
}
