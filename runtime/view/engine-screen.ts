import type { Session } from '../engine/protocol'
import type { ViewSize } from './messages'

/**
 * Gives the headless engine's one screen the size and scale of the user's. A real scale is better than an emulated one:
 * frames of other sites follow it, and a screenshot does not resize the page, which would misplace clicks.
 */
export class EngineScreen {
  readonly #browser: Session
  readonly #onChange: () => void
  #wanted = ''
  #ratio = Promise.resolve(1)

  /** `onChange` must set the size of every page again, because a new scale changes it. */
  constructor(browser: Session, onChange: () => void) {
    this.#browser = browser
    this.#onChange = onChange
  }

  /** Returns false if the engine cannot take this scale. Older engines take none, and macOS only whole numbers. */
  async match({ screen, ratio }: ViewSize): Promise<boolean> {
    const wanted = {
      width: Math.round(screen.width * ratio),
      height: Math.round(screen.height * ratio),
      devicePixelRatio: ratio,
    }
    if (JSON.stringify(wanted) !== this.#wanted) {
      this.#wanted = JSON.stringify(wanted)
      this.#ratio = this.#ratio.then(before => this.#update(wanted).catch(() => before))
    }
    return (await this.#ratio) === ratio
  }

  async #update(wanted: { width: number; height: number; devicePixelRatio: number }) {
    const { screenInfos } = await this.#browser.send('Emulation.getScreenInfos')
    await this.#browser.send('Emulation.updateScreen', { screenId: screenInfos[0].id, ...wanted })
    this.#onChange()
    return wanted.devicePixelRatio
  }
}
