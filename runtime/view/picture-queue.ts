import type { Picture } from './messages'

export interface TakenPicture extends Picture {
  /** JPEG or PNG. */
  data: Buffer
}

/** Pictures that the window has not fetched yet. A newer picture replaces those that it covers. */
export class PictureQueue {
  #waiting: TakenPicture[] = []
  #fetch: { resolve(picture: TakenPicture): void; reject(error: Error): void } | undefined

  add(picture: TakenPicture) {
    const onTop = picture.isBehindPatch ? this.#waiting.filter(({ kind }) => kind === 'patch') : []
    this.#waiting = picture.kind === 'patch' ? [...this.#waiting, picture] : [picture, ...onTop]
    this.#deliver()
  }

  next(): Promise<TakenPicture> {
    return new Promise((resolve, reject) => {
      this.#fetch = { resolve, reject }
      this.#deliver()
    })
  }

  #deliver() {
    if (!this.#fetch || !this.#waiting.length) return
    this.#fetch.resolve(this.#waiting.shift()!)
    this.#fetch = undefined
  }

  end() {
    this.#fetch?.reject(new Error('The web view has ended'))
  }
}
