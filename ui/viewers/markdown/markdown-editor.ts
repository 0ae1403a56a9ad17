import { dropCursor } from '@tiptap/pm/dropcursor'
import { gapCursor } from '@tiptap/pm/gapcursor'
import { history } from '@tiptap/pm/history'
import { EditorState, Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import { tableEditing } from '@tiptap/pm/tables'
import { EditorView } from '@tiptap/pm/view'
import type { LineRange } from '../selection/line-range'
import { BlockSources } from './block-sources'
import { changeInto } from './changed-blocks'
import { createClipboard } from './clipboard'
import { safeReplacement } from './delete-selection'
import { EmbeddedPictures } from './embedded-pictures'
import { keyboard } from './keyboard'
import { createNodeViews } from './node-views'
import { findOrStartLink, type PanelTarget } from './panel-target'
import { pastePictures } from './pasted-pictures'
import { Pictures } from './pictures'
import { bareAddresses, createCorrections, highlight, setHighlight } from './plugins'
import { schema } from './schema'
import { sections } from './sections'
import { findSelectedLines } from './selected-lines'

const { nodes } = schema

/** Links open in the system browser. Only web addresses are opened. */
function openLink(event: Event) {
  const href = (event.target as Element).closest('a')?.getAttribute('href') ?? ''
  if (!/^https?:/i.test(href) || !getSelection()?.isCollapsed) return false
  window.open(href, '_blank', 'noopener,noreferrer')
  return true
}

/** Ticks a task off, or opens it again. */
function toggleTask(view: EditorView, event: Event) {
  const box = event.target as Element
  if (!box.matches('input[type=checkbox]') || !view.editable) return false
  const place = view.posAtDOM(box.parentElement!.lastElementChild!, 0) - 1
  const item = view.state.doc.nodeAt(place)
  if (item?.type === nodes.listItem)
    view.dispatch(view.state.tr.setNodeAttribute(place, 'isDone', !item.attrs.isDone))
  return true
}

/** A click below the last block begins a paragraph there. */
function addLastParagraph(view: EditorView, event: MouseEvent) {
  const last = view.dom.lastElementChild
  if (event.target !== view.dom || !last || !view.editable) return false
  if (
    event.clientY < last.getBoundingClientRect().bottom ||
    view.state.doc.lastChild!.type === nodes.paragraph
  )
    return false
  event.preventDefault()
  const { tr, doc } = view.state
  tr.insert(doc.content.size, nodes.paragraph.create())
  view.dispatch(tr.setSelection(Selection.atEnd(tr.doc)))
  view.focus()
  return true
}

export class MarkdownEditor {
  readonly view: EditorView
  readonly #sources = new BlockSources()
  readonly #embedded = new EmbeddedPictures()
  readonly pictures = new Pictures(this.#embedded)
  readonly #onChange: (text: string) => void
  readonly #onLink: (link: PanelTarget | undefined) => void
  readonly #onUpdate: (view: EditorView) => void
  #reported = ''
  /** Set while the host does not know the latest words of an input method. */
  #isHoldingBack = false
  /** Set until the editor has its first text. */
  #isNew = true
  /** Set until the user has put the caret somewhere. */
  #hasNoCaret = true

  constructor(
    host: HTMLElement,
    {
      readOnly,
      placeholder,
      onChange,
      onLink,
      onUpdate,
    }: {
      readOnly: boolean
      placeholder: string
      onChange(text: string): void
      /** Called when the user wants to make the selected text a link. */
      onLink(link: PanelTarget | undefined): void
      /** Called after every change of the text or the selection. */
      onUpdate(view: EditorView): void
    },
  ) {
    this.#onChange = onChange
    this.#onLink = onLink
    this.#onUpdate = onUpdate
    const events = new Plugin({
      props: {
        handleKeyDown: (_, { key, ctrlKey, metaKey }) => {
          const isLink = !readOnly && key === 'k' && (ctrlKey || metaKey)
          if (isLink) this.startLink()
          return isLink
        },
        handleDOMEvents: {
          click: (view, event) => toggleTask(view, event) || openLink(event),
          mousedown: addLastParagraph,
          focus: () => {
            this.#hasNoCaret = false
          },
          // The last letters of an input method reach the document after this event.
          compositionend: () => void setTimeout(() => this.#report()),
        },
      },
    })
    const editing = readOnly
      ? []
      : [
          pastePictures(this.#embedded),
          createClipboard(this.#embedded),
          safeReplacement,
          ...keyboard,
          history(),
          dropCursor(),
          gapCursor(),
        ]
    this.view = new EditorView(host, {
      state: EditorState.create({
        schema,
        plugins: [
          events,
          ...editing,
          tableEditing(),
          ...createCorrections(this.#sources),
          bareAddresses,
          highlight,
          sections,
        ],
      }),
      nodeViews: createNodeViews(this.pictures),
      editable: () => !readOnly,
      attributes: ({ doc }): Record<string, string> => ({
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': '文档内容',
        ...(readOnly && { 'data-select-all': '', 'aria-readonly': 'true' }),
        ...(doc.childCount === 1 && doc.firstChild!.type === nodes.paragraph && !doc.firstChild!.childCount
          ? { 'data-placeholder': readOnly ? '' : placeholder }
          : {}),
      }),
      dispatchTransaction: transaction => {
        const { doc } = this.view.state
        const state = this.view.state.apply(transaction)
        if (state.doc !== doc) this.#sources.follow(doc, state.doc)
        this.view.updateState(state)
        this.#report()
        this.#onUpdate(this.view)
      },
    })
  }

  /**
   * Replaces the document. The user can still undo earlier edits, but not this change. A long text is read in slices,
   * between which `onProgress` gets a share from 0 to 1. The caller must keep the user from editing meanwhile.
   */
  async setText(markdown: string, signal: AbortSignal, onProgress: (progress: number) => void) {
    const doc = await this.#sources.read(this.#embedded.hide(markdown), async progress => {
      onProgress(progress)
      await scheduler.postTask(() => signal.throwIfAborted())
    })
    signal.throwIfAborted()
    this.#reported = markdown
    const { state } = this.view
    if (this.#isNew) {
      // A document may begin with a rule. Selected, it would be the first thing that typing replaces.
      const selection = Selection.findFrom(doc.resolve(0), 1, true) ?? undefined
      this.view.updateState(EditorState.create({ doc, selection, plugins: state.plugins }))
    } else {
      const changed = state.apply(changeInto(state.tr, doc))
      this.#sources.follow(state.doc, changed.doc)
      this.#sources.transfer(doc, changed.doc)
      this.view.updateState(changed)
    }
    this.#isNew = false
    this.#onUpdate(this.view)
  }

  /** Tells the host about a change, but not about the half-written words of an input method, unless they are the last. */
  #report({ isLast = false } = {}) {
    const { state, composing, editable, isDestroyed } = this.view
    this.#isHoldingBack = composing && !isLast
    if (this.#isHoldingBack || !editable || isDestroyed) return
    const text = this.#embedded.restore(this.#sources.write(state.doc))
    if (text === this.#reported) return
    this.#reported = text
    this.#onChange(text)
  }

  /** Puts the caret into the first text in view, so that a button does not change a place that nobody sees. */
  ensureCaret() {
    if (!this.#hasNoCaret) return
    const { top, left, width } = this.view.dom.parentElement!.getBoundingClientRect()
    const place = this.view.posAtCoords({ left: left + width / 2, top: top + 40 })?.pos ?? 0
    const { state } = this.view
    const first = state.doc.firstChild!
    const start = Math.max(place, first.type === nodes.frontMatter ? first.nodeSize : 0)
    const selection = TextSelection.near(state.doc.resolve(start))
    this.view.dispatch(state.tr.setSelection(selection))
  }

  startLink = () => {
    this.ensureCaret()
    this.#onLink(findOrStartLink(this.view.state))
  }

  getSelectionLineRange = () => findSelectedLines(this.view, this.#sources)

  /** Marks the blocks on these lines and shows the first. Returns the function that removes the mark, if there are any. */
  highlightLines({ startLine, endLine }: LineRange) {
    const { state } = this.view
    const blocks = this.#sources
      .lines(state.doc)
      .filter(({ firstLine, lastLine }) => firstLine <= endLine && lastLine >= startLine)
    if (!blocks.length) return undefined
    this.view.dispatch(setHighlight(state.tr, blocks))
    const first = this.view.nodeDOM(blocks[0].place)
    if (first instanceof Element) first.scrollIntoView({ block: 'center' })
    return () => {
      if (!this.view.isDestroyed) this.view.dispatch(setHighlight(this.view.state.tr, []))
    }
  }

  destroy() {
    // Without such words, the host knows more than an editor that has failed to show a text.
    if (this.#isHoldingBack) this.#report({ isLast: true })
    this.view.destroy()
    this.pictures.stop()
  }
}
