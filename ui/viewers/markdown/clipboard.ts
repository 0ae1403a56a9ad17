import { closeHistory } from '@tiptap/pm/history'
import { DOMSerializer, Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { readFrontMatter } from './block-sources'
import { deleteSelection } from './delete-selection'
import type { EmbeddedPictures } from './embedded-pictures'
import { preparePastedHtml } from './pasted-html'
import { readMarkdown } from './read-markdown'
import { isList, isSourceText, schema } from './schema'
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
  const blocks = readMarkdown(markdown.slice(frontMatter?.length)).map(({ node }) => node)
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

const isInCell = ({ parent }: ResolvedPos) =>
  parent.type === nodes.tableCell || parent.type === nodes.tableHeader

/** Joins blocks to one line, for places that take no blocks. */
function toLine(content: Fragment) {
  const line: Node[] = []
  content.descendants(node => {
    if (!node.isTextblock) return true
    if (line.length) line.push(nodes.hardBreak.create())
    if (isSourceText(node)) {
      for (const [index, text] of node.textContent.split('\n').entries())
        line.push(...(index ? [nodes.hardBreak.create()] : []), ...(text ? [schema.text(text)] : []))
    } else line.push(...node.children)
    return false
  })
  return Fragment.from(line)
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
      clipboardTextParser: (text, $context, isPlain) =>
        isPlain && $context.parent.isTextblock && !text.includes('\n')
          ? new Slice(Fragment.from(schema.text(text)), 0, 0)
          : parseText(pictures.hide(text)),
      transformPastedHTML: html => preparePastedHtml(pictures.hide(html)),
      handlePaste(view, { clipboardData }, slice) {
        if (!slice.size || view.state.selection instanceof CellSelection) return false
        const { doc, selection } = view.state
        const [first, ...others] = slice.content.content
        const isWhole = selection.from === 0 && selection.to === doc.content.size
        const isBlank = doc.childCount === 1 && doc.firstChild!.isTextblock && !doc.firstChild!.childCount
        const tr = closeHistory(deleteSelection(view.state.tr))
        // What was copied from a document continues where it was cut off.
        const isOwn = clipboardData?.getData('text/html').includes('data-pm-slice')
        if (first?.type === nodes.frontMatter && (isWhole || isBlank)) {
          const rest = others.length ? others : [nodes.paragraph.create()]
          tr.replaceWith(0, tr.doc.content.size, [first, ...rest])
        } else if (first?.type === nodes.frontMatter) {
          const code = nodes.codeBlock.create({ language: 'yaml' }, first.content)
          tr.replaceSelection(joinParagraphs(Fragment.from([code, ...others]), tr.selection.$from))
        } else if (isInCell(tr.selection.$from) && first?.isBlock)
          tr.replaceSelection(new Slice(toLine(slice.content), 0, 0))
        else {
          // In an empty item, pasted items continue the list.
          const { $from } = tr.selection
          const isInEmptyItem = !$from.parent.childCount && $from.node(-1)?.type === nodes.listItem
          const isOpen = isOwn || !first?.isBlock || (isInEmptyItem && isList(first))
          tr.replaceSelection(isOpen ? slice : joinParagraphs(slice.content, $from))
        }
        view.dispatch(tr.scrollIntoView())
        return true
      },
    },
  })
}
