const PICTURE = /data:image\/[\w.+-]+;base64,[\w+/=]+/g

/** Word joiners, which nobody sees, tell the label from real text. */
const LABEL = /\u2060嵌入图片(\d+)\u2060/g

/**
 * Keeps the content of embedded pictures, which has millions of characters, out of the document's text. A short label
 * stands for it while the document is edited.
 */
export class EmbeddedPictures {
  readonly #contents: string[] = []
  readonly #labels = new Map<string, string>()

  hide = (text: string) =>
    text.replace(PICTURE, content => {
      const label = this.#labels.get(content) ?? `\u2060嵌入图片${this.#contents.push(content)}\u2060`
      this.#labels.set(content, label)
      return label
    })

  /** Puts a smaller copy in the place of a picture, wherever the document shows it. */
  replace(content: string, copy: string) {
    const label = this.#labels.get(content)
    if (!label) return
    this.#contents[this.#contents.indexOf(content)] = copy
    this.#labels.set(copy, label)
  }

  restore = (text: string) => text.replace(LABEL, (label, number) => this.#contents[number - 1] ?? label)
}

/** Tells whether the text would fit without its embedded pictures. */
export function isTooLongByPictures(markdown: string, maxLength: number) {
  return markdown.length > maxLength && markdown.replace(PICTURE, '').length <= maxLength
}
