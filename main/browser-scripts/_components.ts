/** Yields all elements in document order, including those inside open web components. */
export function* allElements(root: ParentNode = document): Generator<Element> {
  for (const element of root.querySelectorAll('*')) {
    yield element
    if (element.shadowRoot) yield* allElements(element.shadowRoot)
  }
}

/** Returns the first match in the document or inside an open component. */
export function findElement<Match extends Element = HTMLElement>(selector: string): Match | null {
  const match = document.querySelector<Match>(selector)
  if (match) return match
  for (const element of allElements()) {
    const inside = element.shadowRoot?.querySelector<Match>(selector)
    if (inside) return inside
  }
  return null
}

/** Returns the focused element, also if it is inside a component. */
export function focusedElement() {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  return element
}

/** Returns the topmost element at a point of the viewport, also if it is inside a component. */
export function elementAt(x: number, y: number) {
  let element = document.elementFromPoint(x, y)
  while (element?.shadowRoot) {
    const inside = element.shadowRoot.elementFromPoint(x, y)
    if (!inside || inside === element) break
    element = inside
  }
  return element
}

/** The parent as rendered: a component puts the elements between its tags into its slots. */
function renderedParent(element: Element): Element | null {
  const root = element.getRootNode()
  return element.assignedSlot ?? element.parentElement ?? (root instanceof ShadowRoot ? root.host : null)
}

export function isRenderedWithin(element: Element, ancestor: Element) {
  for (let at: Element | null = element; at; at = renderedParent(at)) if (at === ancestor) return true
  return false
}

/** Returns the text of an element, including what its components show. */
export function fullText(node: Node): string {
  if (node instanceof Text) return node.data
  if (node instanceof HTMLStyleElement || node instanceof HTMLScriptElement) return ''
  const inserted = node instanceof HTMLSlotElement ? node.assignedNodes() : []
  const children = inserted.length ? inserted : ((node as Element).shadowRoot ?? node).childNodes
  return [...children].map(fullText).join('')
}
