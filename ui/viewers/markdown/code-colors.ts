/** Longer programs stay black, because colouring them would take too long. */
const MAX_LENGTH = 50_000

function highlightOf(color: string) {
  const name = `code-${color}`
  const highlight = CSS.highlights.get(name) ?? new Highlight()
  CSS.highlights.set(name, highlight)
  return highlight
}

/**
 * Colours the programs in view. The browser paints the colours without changing the page, so they cannot disturb an
 * input method.
 */
export class CodeColors {
  readonly #painted = new Map<Element, () => void>()
  readonly #visible = new Set<Element>()
  readonly #observer = new IntersectionObserver(entries => {
    for (const { target, isIntersecting } of entries) {
      if (isIntersecting) this.#visible.add(target)
      else this.#visible.delete(target)
      void this.update(target)
    }
  })

  add(code: Element) {
    this.#observer.observe(code)
  }

  remove(code: Element) {
    this.#observer.unobserve(code)
    this.#visible.delete(code)
    void this.update(code)
  }

  async update(code: Element) {
    if (!this.#visible.has(code)) return this.#clear(code)
    const { findColors } = await import('./find-colors')
    this.#clear(code)
    if (!this.#visible.has(code) || code.textContent.length > MAX_LENGTH) return
    const parts = findColors(code.className.replace('language-', ''), code.textContent)
    this.#painted.set(code, paint(code, parts))
  }

  #clear(code: Element) {
    this.#painted.get(code)?.()
    this.#painted.delete(code)
  }
}

/** Returns the function that removes the colours. */
function paint(code: Element, parts: { color: string; start: number; end: number }[]) {
  const texts = document.createTreeWalker(code, NodeFilter.SHOW_TEXT)
  let node = texts.nextNode() as Text | null
  let offset = 0
  function findPlace(index: number): [Text, number] {
    for (let next = node; next && offset + node!.length < index; ) {
      next = texts.nextNode() as Text | null
      if (!next) break
      offset += node!.length
      node = next
    }
    return [node!, Math.min(index - offset, node!.length)]
  }
  const painted = parts.map(({ color, start, end }) => {
    const range = new Range()
    range.setStart(...findPlace(start))
    range.setEnd(...findPlace(end))
    const highlight = highlightOf(color)
    highlight.add(range)
    return () => highlight.delete(range)
  })
  return () => {
    for (const remove of painted) remove()
  }
}
