import { type EditorState, Plugin } from '@tiptap/pm/state'

/** The browser lays out so many blocks together, or none of them. */
const SECTION_LENGTH = 50
const USUAL_BLOCK_HEIGHT = 60

/** Margins do not collapse between sections, so these blocks would get too much space above them. */
const WITH_SPACE_ABOVE = 'h1, h2, h3, h4, h5, h6, hr'

function divide(blocks: Iterable<Element>) {
  const sections: Element[][] = [[]]
  for (const block of blocks) {
    const isFull = sections.at(-1)!.length >= SECTION_LENGTH
    if (isFull && !block.matches(WITH_SPACE_ABOVE)) sections.push([])
    sections.at(-1)!.push(block)
  }
  return sections
}

function createSection() {
  const section = document.createElement('div')
  section.part.add('section')
  section.append(document.createElement('slot'))
  return section
}

/**
 * Divides the page into sections, of which the browser lays out only those in view. They are in a shadow tree, so the
 * blocks stay side by side in the document that the editor works on.
 */
export const sections = new Plugin({
  view({ dom, editable, state }) {
    const tree = dom.shadowRoot ?? dom.attachShadow({ mode: 'open', slotAssignment: 'manual' })
    // Without an editable element around all sections, a selection could not reach from one into the next.
    const all = document.createElement('div')
    all.contentEditable = String(editable)
    all.tabIndex = -1
    all.style.outline = 'none'
    tree.replaceChildren(all)

    function assign() {
      const contents = divide(dom.children)
      while (all.childElementCount > contents.length) all.lastElementChild!.remove()
      for (const [index, blocks] of contents.entries()) {
        const section = (all.children[index] as HTMLElement) ?? all.appendChild(createSection())
        section.style.containIntrinsicBlockSize = `auto ${blocks.length * USUAL_BLOCK_HEIGHT}px`
        ;(section.firstElementChild as HTMLSlotElement).assign(...blocks)
      }
    }

    /** The browser cannot move the caret to or from a place that is not laid out, such as the next page. */
    function showCaretPlaces({ selection: { $anchor, $head } }: EditorState) {
      const sectionAt = (index: number) => dom.children[index]?.assignedSlot?.parentElement
      const atHead = sectionAt($head.index(0))
      const shown = [
        all.firstElementChild,
        sectionAt($anchor.index(0)),
        atHead?.previousElementSibling,
        atHead,
        atHead?.nextElementSibling,
        all.lastElementChild,
      ]
      for (const section of all.children as Iterable<HTMLElement>)
        section.style.contentVisibility = shown.includes(section) ? 'visible' : 'auto'
    }

    assign()
    showCaretPlaces(state)
    const changes = new MutationObserver(assign)
    changes.observe(dom, { childList: true })
    return {
      update({ state }) {
        // Before the editor scrolls to the caret, new blocks need their places.
        if (changes.takeRecords().length) assign()
        showCaretPlaces(state)
      },
      destroy: () => changes.disconnect(),
    }
  },
})
