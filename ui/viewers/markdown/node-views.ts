/*
 * Builds the table of node views that ProseMirror uses to draw code blocks, images, formulas and
 * source blocks. Blocks with a `contentDOM` leave their text to ProseMirror and are updated in
 * place, while images and formulas are drawn once from their attributes. Pictures, formulas and
 * colors are filled in by helpers, partly after the view has been returned, so the views must keep
 * ProseMirror from taking such changes for edits.
 */
import type { Node } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import type { NodeViewConstructor } from '@tiptap/pm/view'
import { CodeColors } from './code-colors'
import type { Pictures } from './pictures'
import { parseSafely } from './sanitize'

const createElement = (name: string, className: string, isEditable = true) => {
  const element = Object.assign(document.createElement(name), { className })
  if (!isEditable) element.contentEditable = 'false'
  return element
}

/** Draws a formula. The code and fonts for this are loaded with the first one. */
async function drawFormula(element: HTMLElement, source: string) {
  // For `$$x^2$$` the border is `$$` and the formula `x^2`, so the last argument below is true;
  // for `$x$` it is false. Source without a leading dollar sign does not match and draws an empty
  // formula.
  const [, border, formula] = /^(\$+)([\s\S]*?)\$*\s*$/.exec(source.trim()) ?? []
  const { drawTex } = await import('./draw-tex')
  drawTex(element, formula ?? '', border?.length > 1)
}

/** Creates the views of everything that shows more than its text. */
export function createNodeViews(pictures: Pictures): Record<string, NodeViewConstructor> {
  const colors = new CodeColors()

  const codeBlock: NodeViewConstructor = node => {
    const dom = document.createElement('pre')
    const contentDOM = document.createElement('code')
    dom.spellcheck = false
    dom.append(contentDOM)
    const { language } = node.attrs
    if (language) {
      contentDOM.className = `language-${language}`
      colors.add(contentDOM)
    }
    return {
      dom,
      contentDOM,
      update(changed) {
        // Returning false makes ProseMirror build a new view, which is needed because the class
        // name and the coloring are set up only once, for the first language.
        if (changed.type !== node.type || changed.attrs.language !== language) return false
        if (language) void colors.update(contentDOM)
        return true
      },
      destroy: () => colors.remove(contentDOM),
    }
  }

  const image: NodeViewConstructor = ({ attrs: { src, alt, title } }) => {
    // A null assigned to these properties would become the text "null".
    const dom = Object.assign(document.createElement('img'), { alt: alt ?? '', title: title ?? '' })
    void pictures.show(dom, src)
    return { dom }
  }

  const formula: NodeViewConstructor = ({ attrs }) => {
    const dom = createElement('span', 'formula', false)
    void drawFormula(dom, attrs.source)
    // The drawing arrives after an import. Unless ignored, ProseMirror would treat it as a change
    // of the document.
    return { dom, ignoreMutation: () => true }
  }

  /** Shows what the source means. The source itself appears while the selection is in it. */
  const sourceBlock: NodeViewConstructor = (node, view, getPos) => {
    const dom = createElement('div', 'source-block')
    const contentDOM = createElement('pre', '')
    const preview = createElement('div', 'source-preview', false)
    contentDOM.spellcheck = false
    dom.append(contentDOM, preview)
    let shown = ''

    function draw({ textContent: source }: Node) {
      // Updates that leave the text alone, such as new decorations, do not draw again.
      if (source === shown) return
      shown = source
      const isFormula = /^\s*\$\$/.test(source)
      if (isFormula) void drawFormula(preview, source)
      else {
        preview.replaceChildren(/^\s*</.test(source) ? parseSafely(source) : '')
        for (const picture of preview.querySelectorAll('img'))
          void pictures.show(picture, picture.getAttribute('src') ?? '')
      }
      // A formula counts as drawn at once, since its preview can still be empty while the code
      // loads.
      dom.toggleAttribute(
        'data-drawn',
        isFormula || !!preview.textContent.trim() || !!preview.querySelector('img'),
      )
    }

    // A press on the preview puts the caret at the start of the source, one position inside the
    // node. A `summary` keeps its own behavior.
    preview.addEventListener('mousedown', event => {
      const place = getPos()
      if (!view.editable || place === undefined || (event.target as Element).closest('summary')) return
      event.preventDefault()
      view.dispatch(view.state.tr.setSelection(TextSelection.create(view.state.doc, place + 1)))
      view.focus()
    })
    draw(node)
    return {
      dom,
      contentDOM,
      update(changed) {
        if (changed.type !== node.type) return false
        draw(changed)
        return true
      },
      stopEvent: event => preview.contains(event.target as HTMLElement),
      // Changes of the preview and of the outer element's attributes are the view's own. Selection
      // changes and edits of the source must still reach ProseMirror.
      ignoreMutation: ({ type, target }) => type !== 'selection' && !contentDOM.contains(target),
    }
  }

  return { codeBlock, image, formula, sourceBlock }
}
