import { closeHistory } from '@tiptap/pm/history'
import { DOMSerializer, Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin, type Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { readFrontMatter } from './block-sources'
import { deleteSelection } from './delete-selection'
import type { EmbeddedPictures } from './embedded-pictures'
import { isSingleCell, parseTabs, pasteCells, readCells, toBrokenLines } from './pasted-cells'
import { preparePastedHtml } from './pasted-html'
import { readMarkdown } from './read-markdown'
import { isCell, isList, isSourceText, schema } from './schema'
import { writeMarkdown } from './write-markdown'

const { nodes } = schema

/** Writes whatever was copied as Markdown. A part of a single line is copied as it is shown. */
function toText({ content, openStart }: Slice, hide: (text: string) => string) {
  const whole = { listItem: nodes.bulletList, tableRow: nodes.table }[content.firstChild?.type.name ?? '']
  const blocks = whole ? [whole.create(null, content)] : content.content
  const [first] = blocks
  if (blocks.length === 1 && openStart && isSourceText(first)) return first.textContent
  return hide(blocks.map(node => (node.isInline ? node.textContent : writeMarkdown(node))).join('\n\n'))
}

/** Reads pasted text as Markdown. */
function parseText(text: string) {
  const markdown = text.replace(/\r\n?/g, '\n').replace(/^\n+|\s+$/g, '')
  const frontMatter = readFrontMatter(markdown)
  const body = markdown.slice(frontMatter?.length)
  const blocks = readMarkdown(body).flatMap(({ node, start }) => {
    // Many Chinese texts begin their paragraphs with spaces, which Markdown takes for code.
    const isProse = node.type === nodes.codeBlock && /^\s*[\p{Script=Han}“《【（]/u.test(body.slice(start))
    return isProse ? readMarkdown(node.textContent).map(paragraph => paragraph.node) : node
  })
  if (frontMatter) blocks.unshift(frontMatter.node)
  return Slice.maxOpen(Fragment.from(blocks.length ? blocks : nodes.paragraph.create()))
}

/**
 * Only a paragraph at an end of the content continues the text around it. A list or a table stays apart. What is typed
 * next goes on in the list or stands below the table.
 */
function joinParagraphs(pasted: Fragment, { parent, parentOffset }: ResolvedPos) {
  const isOpen = (node: Node | null) => Number(node?.type === nodes.paragraph)
  const last = pasted.lastChild!
  const isAtEnd = parentOffset === parent.content.size
  if (isAtEnd && isList(last))
    return new Slice(pasted, isOpen(pasted.firstChild), Slice.maxOpen(pasted).openEnd)
  const content = isAtEnd && !isOpen(last) ? pasted.addToEnd(nodes.paragraph.create()) : pasted
  return new Slice(content, isOpen(content.firstChild), isOpen(content.lastChild))
}

/** Joins blocks to one line, for places that take no blocks. */
function toLine(content: Fragment) {
  if (content.firstChild?.isInline) return content
  const line: Node[] = []
  content.descendants(node => {
    if (!node.isTextblock) return true
    if (line.length) line.push(nodes.hardBreak.create())
    line.push(...(isSourceText(node) ? toBrokenLines(node.textContent) : node.children))
    return false
  })
  return Fragment.from(line)
}

/** Closes a table or code at the end of copied content, or the text below the caret would continue in it. */
function closeEnd({ content, openStart, openEnd }: Slice) {
  let depth = 0
  let hasOthers = false
  for (let blocks = content; depth < openEnd; depth++) {
    const last = blocks.lastChild!
    hasOthers ||= blocks.childCount > 1
    if (hasOthers && (last.type === nodes.table || isSourceText(last))) break
    blocks = last.content
  }
  return new Slice(content, openStart, depth)
}

/** Puts pasted or dropped content in the place of the selection. */
function replaceSelection(tr: Transaction, slice: Slice, isOwn: boolean) {
  const isWhole = tr.selection.from === 0 && tr.selection.to === tr.doc.content.size
  const isBlank = tr.doc.childCount === 1 && tr.doc.firstChild!.isTextblock && !tr.doc.firstChild!.childCount
  const [first, ...others] = slice.content.content
  const { $from } = deleteSelection(tr).selection
  if (first?.type === nodes.frontMatter && (isWhole || isBlank)) {
    const rest = others.length ? others : [nodes.paragraph.create()]
    return tr.replaceWith(0, tr.doc.content.size, [first, ...rest])
  }
  if (first?.type === nodes.frontMatter) {
    const code = nodes.codeBlock.create({ language: 'yaml' }, first.content)
    return tr.replaceSelection(joinParagraphs(Fragment.from([code, ...others]), $from))
  }
  if (isCell($from.parent) && first?.isBlock)
    return tr.replaceSelection(new Slice(toLine(slice.content), 0, 0))
  // What was copied from a document continues where it was cut off.
  if (isOwn || !first?.isBlock) return tr.replaceSelection(closeEnd(slice))
  // In an empty item, pasted items continue the list.
  const isInEmptyItem = !$from.parent.childCount && $from.node(-1)?.type === nodes.listItem
  return tr.replaceSelection(isInEmptyItem && isList(first) ? slice : joinParagraphs(slice.content, $from))
}

/** Returns what goes into cells of its own. The text of a single one is inserted at the caret. */
function findPastedCells(selection: Selection, slice: Slice) {
  const cells = readCells(slice)
  if (selection instanceof CellSelection) return cells ?? [[toLine(slice.content)]]
  const isInOneCell = isCell(selection.$from.parent) && selection.$from.sameParent(selection.$to)
  return isInOneCell && cells && !isSingleCell(cells) ? cells : undefined
}

/** Copies as Markdown and as HTML, and reads both when pasting. */
export function createClipboard(pictures: EmbeddedPictures) {
  const serializer = DOMSerializer.fromSchema(schema)
  const clipboardSerializer = Object.create(serializer) as DOMSerializer
  clipboardSerializer.serializeFragment = (fragment, options, target) => {
    const result = serializer.serializeFragment(fragment, options, target)
    for (const image of (result as DocumentFragment).querySelectorAll('img'))
      image.setAttribute('src', pictures.restore(image.getAttribute('src')!))
    return result
  }

  return new Plugin({
    props: {
      clipboardSerializer,
      clipboardTextSerializer: slice => toText(slice, pictures.restore),
      // The text of a single cell is no table.
      transformCopied(slice) {
        const cells = slice.openStart && readCells(slice)
        if (!cells || !isSingleCell(cells)) return slice
        return new Slice(Fragment.from(nodes.paragraph.create(null, cells[0][0])), 1, 1)
      },
      clipboardTextParser(text, $context, isPlain) {
        const lines = text.replace(/\r\n?/g, '\n').replace(/\n$/, '')
        if (isCell($context.parent) && lines.includes('\t')) return parseTabs(lines)
        return isPlain && $context.parent.isTextblock && !text.includes('\n')
          ? new Slice(Fragment.from(schema.text(text)), 0, 0)
          : parseText(pictures.hide(text))
      },
      transformPastedHTML: html => preparePastedHtml(pictures.hide(html)),
      handlePaste(view, { clipboardData }, slice) {
        const { state } = view
        const { selection } = state
        // The table package would empty the selected cells.
        if (!slice.size) return selection instanceof CellSelection
        const isOwn = !!clipboardData?.getData('text/html').includes('data-pm-slice')
        const cells = findPastedCells(selection, slice)
        const tr = cells ? pasteCells(state, cells) : replaceSelection(state.tr, slice, isOwn)
        view.dispatch(closeHistory(tr).scrollIntoView())
        return true
      },
      handleDrop(view, event, slice, isMoved) {
        const { selection, tr } = view.state
        const place = view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos
        // Whole blocks and pictures go between others.
        if (place === undefined || !slice.openStart || !(selection instanceof TextSelection)) return false
        const isOwn = !!view.dragging
        // A hand that trembles while it clicks into the selection must not change anything.
        if (isOwn && selection.from <= place && place <= selection.to) return true
        if (isMoved) deleteSelection(tr)
        tr.setSelection(TextSelection.near(tr.doc.resolve(tr.mapping.map(place))))
        const start = tr.selection.from
        if (isSourceText(tr.selection.$from.parent)) tr.insertText(toText(slice, text => text))
        else replaceSelection(tr, slice, isOwn)
        tr.setSelection(TextSelection.between(tr.doc.resolve(start), tr.selection.$to))
        view.focus()
        view.dispatch(closeHistory(tr))
        return true
      },
    },
  })
}
