import { toggleMark } from '@tiptap/pm/commands'
import { closeHistory } from '@tiptap/pm/history'
import { Fragment, type Mark, type MarkType, type Node, type NodeRange } from '@tiptap/pm/model'
import { type Command, type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import { isList, isSourceText, schema } from './schema'
import { writeMarkdown } from './write-markdown'

const { nodes, marks } = schema

/** Makes a change of whole blocks one step of the undo history. */
const blockCommand =
  (change: (tr: Transaction, range: NodeRange) => void): Command =>
  (state, dispatch) => {
    const range = selectedBlocks(state)
    if (!range) return false
    const tr = closeHistory(state.tr)
    change(tr, range)
    removeUnfitBoxes(tr)
    if (tr.docChanged) dispatch?.(tr.scrollIntoView())
    return tr.docChanged
  }

/** Returns the blocks that the selection touches, without front matter. Markdown has no blocks in table cells. */
function selectedBlocks({ doc, selection }: EditorState) {
  const first = doc.firstChild!.type === nodes.frontMatter ? doc.firstChild!.nodeSize : 0
  const $from = doc.resolve(Math.max(selection.from, first))
  const range = $from.blockRange(doc.resolve(Math.max(selection.to, $from.pos)))
  for (let depth = range?.depth ?? 0; depth > 0; depth--)
    if ($from.node(depth).type === nodes.table) return null
  return range
}

const childrenOf = ({ parent, startIndex, endIndex }: NodeRange) =>
  parent.children.slice(startIndex, endIndex)

/** Replaces blocks by others with the same text, and keeps the selection on that text. */
function replaceBlocks(tr: Transaction, from: number, to: number, blocks: Node[]) {
  const { anchor, head } = tr.selection
  const [textBeforeAnchor, textBeforeHead] = [anchor, head].map(place => measureText(tr.doc, from, place))
  tr.replaceWith(from, to, blocks)
  const $anchor = tr.doc.resolve(findText(tr.doc, from, textBeforeAnchor))
  const $head = tr.doc.resolve(findText(tr.doc, from, textBeforeHead))
  tr.setSelection(TextSelection.between($anchor, $head))
}

/** Counts the characters between two places. The beginning of each text block counts as one. */
function measureText(doc: Node, from: number, to: number) {
  let length = 0
  if (to > from)
    doc.nodesBetween(from, to, (node, place) => {
      if (node.isTextblock) length++
      else if (node.isInline) length += Math.min(node.nodeSize, to - place)
    })
  return length
}

function findText(doc: Node, from: number, length: number) {
  let found = from
  let rest = Math.max(length, 1)
  doc.nodesBetween(from, doc.content.size, (node, place) => {
    if (!node.isTextblock) return rest > 0
    if (rest > 0) found = place + 1 + Math.min(rest - 1, node.content.size)
    rest -= 1 + node.content.size
    return false
  })
  return found
}

/** In a task, only text can follow the box. */
function removeUnfitBoxes(tr: Transaction) {
  tr.doc.descendants((node, place) => {
    if (
      node.type === nodes.listItem &&
      node.attrs.isDone !== null &&
      node.firstChild!.type !== nodes.paragraph
    )
      tr.setNodeAttribute(place, 'isDone', null)
    return !node.isTextblock
  })
}

type ListKind = 'bullet' | 'ordered' | 'task'

const kindOf = (list: Node, items = list.children): ListKind =>
  list.type === nodes.orderedList
    ? 'ordered'
    : items.every(({ attrs }) => attrs.isDone !== null)
      ? 'task'
      : 'bullet'

/** Turns the selected blocks into a list of this kind, or takes them out of it. */
export const toggleList = (kind: ListKind) =>
  blockCommand((tr, range) => {
    const { $from, $to } = range
    const type = kind === 'ordered' ? nodes.orderedList : nodes.bulletList
    const convert = ({ attrs, content }: Node) =>
      nodes.listItem.create({ ...attrs, isDone: kind === 'task' ? (attrs.isDone ?? false) : null }, content)

    let depth = range.depth
    while (depth && !isList($from.node(depth))) depth--
    if (!depth) {
      const items = childrenOf(range).flatMap(block => {
        if (isList(block)) return block.children
        return nodes.listItem.create(
          null,
          block.type === nodes.heading ? nodes.paragraph.create(null, block.content) : block,
        )
      })
      return replaceBlocks(tr, range.start, range.end, [type.create(null, items.map(convert))])
    }

    const list = $from.node(depth)
    const first = $from.index(depth)
    const end = Math.max(first + 1, $to.indexAfter(depth))
    const selected = list.children.slice(first, end)
    const withItems = (items: readonly Node[]) => (items.length ? [list.copy(Fragment.from(items))] : [])
    const result =
      kindOf(list, selected) === kind
        ? [
            ...withItems(list.children.slice(0, first)),
            ...selected.flatMap(item => item.children),
            ...withItems(list.children.slice(end)),
          ]
        : [
            type.create(
              { isLoose: list.attrs.isLoose },
              list.children.map(item => (kind === 'task' || selected.includes(item) ? convert(item) : item)),
            ),
          ]
    replaceBlocks(tr, $from.before(depth), $from.after(depth), result)
  })

export const toggleQuote = blockCommand((tr, range) => {
  const { $from, depth, parent } = range
  for (let outer = depth; outer > 0; outer--)
    if ($from.node(outer).type === nodes.blockquote)
      return replaceBlocks(tr, $from.before(outer), $from.after(outer), [...$from.node(outer).children])
  if (isList(parent))
    return replaceBlocks(tr, $from.before(depth), $from.after(depth), [nodes.blockquote.create(null, parent)])
  replaceBlocks(tr, range.start, range.end, [nodes.blockquote.create(null, childrenOf(range))])
})

const createCode = (text: string) => nodes.codeBlock.create(null, text ? schema.text(text) : null)

/** Turns the selected text into a code block, or a code block into paragraphs. */
export const toggleCodeBlock = blockCommand((tr, range) => {
  const { from, to, $from, $to } = tr.selection
  const blocks = childrenOf(range)
  const [block] = blocks
  if (blocks.length === 1 && block.type === nodes.codeBlock) {
    const lines = block.textContent.split('\n')
    const paragraphs = lines.map(line => nodes.paragraph.create(null, line ? schema.text(line) : null))
    return replaceBlocks(tr, range.start, range.end, paragraphs)
  }
  const isPart = from < to && $from.sameParent($to) && !isSourceText($from.parent) && $from.parent.isTextblock
  if (isPart) {
    const { parent } = $from
    const rest = [parent.cut(0, $from.parentOffset), parent.cut($to.parentOffset)].map(part =>
      part.textContent.trim() || part.children.some(({ isText }) => !isText) ? [part] : [],
    )
    const code = createCode(toPlainText(parent.cut($from.parentOffset, $to.parentOffset)))
    replaceBlocks(tr, range.start, range.end, [...rest[0], code, ...rest[1]])
    const start = range.start + (rest[0][0]?.nodeSize ?? 0) + 1
    return void tr.setSelection(TextSelection.create(tr.doc, start, start + code.content.size))
  }
  const code = createCode(blocks.map(toPlainText).join('\n'))
  if (!isList(range.parent)) return replaceBlocks(tr, range.start, range.end, [code])
  const { parent, depth, startIndex, endIndex } = range
  const before = parent.children.slice(0, startIndex)
  const after = parent.children.slice(endIndex)
  replaceBlocks(tr, $from.before(depth), $from.after(depth), [
    ...(before.length ? [parent.copy(Fragment.from(before))] : []),
    code,
    ...(after.length ? [parent.copy(Fragment.from(after))] : []),
  ])
})

/** Returns the text of a block without its formats. Links, pictures, lists and tables keep their Markdown. */
function toPlainText(block: Node): string {
  if (isSourceText(block)) return block.textContent
  if (!block.isTextblock)
    return writeMarkdown(block.type === nodes.listItem ? nodes.bulletList.create(null, block) : block)
  let text = ''
  let link: Mark | undefined
  const endLink = () => {
    const { href, title } = link?.attrs ?? {}
    return link ? `](${href}${title ? ` "${title}"` : ''})` : ''
  }
  for (const child of block.children) {
    const next = marks.link.isInSet(child.marks)
    if (next ? !link || !next.eq(link) : link) text += endLink() + (next ? '[' : '')
    link = next
    text +=
      child.type === nodes.image
        ? writeMarkdown(nodes.paragraph.create(null, child.mark([])))
        : child.isText
          ? child.text
          : child.type.spec.leafText!(child)
  }
  return text + endLink()
}

/** Turns the selected paragraphs into headings, or headings of this level into paragraphs. */
export const toggleHeading =
  (level: number): Command =>
  (state, dispatch) => {
    const { from, to } = state.selection
    const found: { place: number; node: Node }[] = []
    state.doc.nodesBetween(from, to, (node, place, parent) => {
      const isTask = parent?.type === nodes.listItem && parent.attrs.isDone !== null
      if ((node.type === nodes.paragraph || node.type === nodes.heading) && !isTask)
        found.push({ place, node })
    })
    if (!found.length) return false
    const isSame = found.every(({ node }) => node.attrs.level === level)
    const tr = closeHistory(state.tr)
    for (const { place } of found)
      tr.setNodeMarkup(place, isSame ? nodes.paragraph : nodes.heading, isSame ? null : { level })
    dispatch?.(tr.scrollIntoView())
    return true
  }

/** Tells whether the whole selected text has a format. */
function hasFormat({ doc, selection }: EditorState, format: MarkType) {
  const texts: Node[] = []
  for (const { $from, $to } of selection.ranges)
    doc.nodesBetween($from.pos, $to.pos, (node, _, parent) => {
      if (node.text?.trim() && parent!.type.allowsMarkType(format)) texts.push(node)
    })
  return texts.length > 0 && texts.every(({ marks }) => format.isInSet(marks))
}

export const toggleFormat =
  (name: 'bold' | 'italic' | 'strike' | 'code'): Command =>
  (state, dispatch) =>
    toggleMark(marks[name], null, { removeWhenPresent: hasFormat(state, marks[name]) })(
      state,
      dispatch && (tr => dispatch(closeHistory(tr).scrollIntoView())),
    )

/** Puts a horizontal rule after the current block, or in the place of an empty paragraph, and the caret behind it. */
export const insertRule: Command = (state, dispatch) => {
  const { $to } = state.selection
  const block = $to.depth ? $to.node(1) : undefined
  const isEmpty = block?.type === nodes.paragraph && !block.childCount
  const place = $to.depth ? $to.after(1) : $to.pos
  const start = isEmpty ? $to.before(1) : place
  const tr = closeHistory(state.tr).replaceWith(start, place, nodes.horizontalRule.create())
  const end = start + 1
  if (!tr.doc.nodeAt(end)?.isTextblock) tr.insert(end, nodes.paragraph.create())
  dispatch?.(tr.setSelection(TextSelection.create(tr.doc, end + 1)).scrollIntoView())
  return true
}

/** Tells which buttons of the toolbar are pressed. */
export function findActiveFormats(state: EditorState) {
  const { $from, empty } = state.selection
  const active = new Set<string>()
  for (const [name, type] of Object.entries(marks))
    if (empty ? type.isInSet(state.storedMarks ?? $from.marks()) : hasFormat(state, type)) active.add(name)
  for (let depth = $from.depth; depth > 0; depth--) {
    const node = $from.node(depth)
    if (isList(node) && !['bullet', 'ordered', 'task'].some(kind => active.has(kind)))
      active.add(kindOf(node, [node.child($from.index(depth))]))
    active.add(node.type.name)
  }
  return active
}
