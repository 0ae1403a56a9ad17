/** Yields all elements below the root in document order, including those inside open web components. */
export function* allElements(root: ParentNode = document): Generator<Element> {
  if (root instanceof Element && root.shadowRoot) yield* allElements(root.shadowRoot)
  for (const element of root.querySelectorAll('*')) {
    yield element
    if (element.shadowRoot) yield* allElements(element.shadowRoot)
  }
}

/** Yields the root and then the roots of all open components below it. */
export function* allRoots(root: ParentNode = document): Generator<ParentNode> {
  yield root
  if (root instanceof Element && root.shadowRoot) yield* allRoots(root.shadowRoot)
  for (const { shadowRoot } of root.querySelectorAll('*')) if (shadowRoot) yield* allRoots(shadowRoot)
}

/** Returns the first match below the root, or else inside an open component there. */
export function findElement<Match extends Element = HTMLElement>(
  selector: string,
  root?: ParentNode,
): Match | null {
  for (const each of allRoots(root)) {
    const match = each.querySelector<Match>(selector)
    if (match) return match
  }
  return null
}

/** Returns all matches below the root, followed by those inside open components. */
export const findAll = <Match extends Element = HTMLElement>(selector: string, root?: ParentNode) =>
  [...allRoots(root)].flatMap(each => [...each.querySelectorAll<Match>(selector)])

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
export function renderedParent(element: Element): Element | null {
  const root = element.getRootNode()
  return element.assignedSlot ?? element.parentElement ?? (root instanceof ShadowRoot ? root.host : null)
}

export function isRenderedWithin(element: Element, ancestor: Element) {
  for (let at: Element | null = element; at; at = renderedParent(at)) if (at === ancestor) return true
  return false
}

/** The children as rendered, with the elements that a component shows in place of its slots. */
export function renderedChildren(node: Node): Node[] {
  const children = [...((node as Element).shadowRoot ?? node).childNodes]
  return children.flatMap(child => {
    if (!(child instanceof HTMLSlotElement)) return child
    const inserted = child.assignedNodes({ flatten: true })
    return inserted.length ? inserted : renderedChildren(child)
  })
}

/** Returns the text of an element, including what its components show. */
export function fullText(node: Node): string {
  if (node instanceof Text) return node.data
  if (node instanceof HTMLStyleElement || node instanceof HTMLScriptElement) return ''
  return renderedChildren(node).map(fullText).join('')
}

/** Returns the text of an element. The components in it are read only if there is no other text. */
export const quickText = (element: Element) => element.textContent.trim() || fullText(element).trim()
