import { readFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'

const isOpaqueColor = (text: string) => /^rgb\(\d+, \d+, \d+\)$/.test(text)

/**
 * The empty page that every window shows first. It has the background that the application's page had last, so that
 * the start does not flash. The real page loads sooner after it than after "about:blank".
 */
export class StartPage {
  readonly #title: string
  readonly #backgroundFile: () => string
  /** Used until a page has reported its background. */
  defaultBackground = 'Canvas'

  constructor(title: string, backgroundFile: () => string) {
    this.#title = title
    this.#backgroundFile = backgroundFile
  }

  get background() {
    return this.#storedBackground() ?? this.defaultBackground
  }

  get html() {
    return `<title>${this.#title}</title><html style="background:${this.background}">`
  }

  rememberBackground(color: string) {
    if (isOpaqueColor(color) && color !== this.#storedBackground())
      writeFile(this.#backgroundFile(), color).catch(() => {})
  }

  #storedBackground() {
    try {
      const color = readFileSync(this.#backgroundFile(), 'utf8')
      return isOpaqueColor(color) ? color : undefined
    } catch {
      return undefined
    }
  }
}
