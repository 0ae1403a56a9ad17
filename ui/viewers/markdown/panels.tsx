import { type Command, TextSelection } from '@tiptap/pm/state'
import {
  addColumnAfter,
  addColumnBefore,
  deleteColumn,
  deleteRow,
  deleteTable,
  selectedRect,
} from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  BetweenHorizontalEnd,
  BetweenHorizontalStart,
  BetweenVerticalEnd,
  BetweenVerticalStart,
  type LucideIcon,
  TableColumnsSplit,
  TableRowsSplit,
  Trash2,
  Unlink,
} from 'lucide-react'
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from 'react'
import { IconButton } from '../../kit/icon-button'
import type { PanelTarget } from './panel-target'
import { schema } from './schema'
import { addRow } from './table-keys'
import { completeAddress } from './typed-address'

const { marks } = schema

const PANELS: Record<PanelTarget['kind'], { label: string; fields: Record<string, string> }> = {
  link: { label: '链接', fields: { href: '链接地址', title: '提示文本' } },
  image: { label: '图片', fields: { src: '图片地址', alt: '替代文本', title: '提示文本' } },
  formula: { label: '公式', fields: { source: '公式' } },
  codeBlock: { label: '代码块', fields: { language: '语言' } },
  table: { label: '表格', fields: {} },
}

/** Aligns the column of the caret. In Markdown, a whole column has one alignment. */
const alignColumn =
  (align: string): Command =>
  (state, dispatch) => {
    const { map, left, tableStart } = selectedRect(state)
    const { tr } = state
    for (let row = 0; row < map.height; row++)
      tr.setNodeAttribute(tableStart + map.map[row * map.width + left], 'align', align)
    dispatch?.(tr)
    return true
  }

const deleteRowOrTable: Command = (state, dispatch) =>
  (selectedRect(state).map.height === 1 ? deleteTable : deleteRow)(state, dispatch)
const deleteColumnOrTable: Command = (state, dispatch) =>
  (selectedRect(state).map.width === 1 ? deleteTable : deleteColumn)(state, dispatch)

const TABLE_BUTTONS: { label: string; icon: LucideIcon; command: Command }[] = [
  { label: '居左', icon: AlignLeft, command: alignColumn('left') },
  { label: '居中', icon: AlignCenter, command: alignColumn('center') },
  { label: '居右', icon: AlignRight, command: alignColumn('right') },
  { label: '在上方插入一行', icon: BetweenHorizontalEnd, command: addRow('up') },
  { label: '在下方插入一行', icon: BetweenHorizontalStart, command: addRow('down') },
  { label: '在左边插入一列', icon: BetweenVerticalEnd, command: addColumnBefore },
  { label: '在右边插入一列', icon: BetweenVerticalStart, command: addColumnAfter },
  { label: '删除行', icon: TableRowsSplit, command: deleteRowOrTable },
  { label: '删除列', icon: TableColumnsSplit, command: deleteColumnOrTable },
  { label: '删除表格', icon: Trash2, command: deleteTable },
]

/** The dollar signs belong to the Markdown text, not to the formula. */
const FORMULA = /^(\$*)([\s\S]*?)\$*$/

/** The settings of the link, picture, formula, program or table at the caret. */
export function EditorPanel({
  view,
  target,
  isNew,
  onChange,
  onClose,
}: {
  view: EditorView
  target: PanelTarget
  /** A link that the toolbar is adding. Its first field gets the focus. */
  isNew: boolean
  onChange(target: PanelTarget): void
  onClose(): void
}) {
  const { kind, from, to, attrs } = target
  const panel = useRef<HTMLDivElement>(null)
  /** The history takes changes with the same mark as one step, like the letters of an input method. */
  const step = useRef({})
  useEffect(() => {
    if (isNew) panel.current!.querySelector('input')!.focus()
  }, [isNew])

  useLayoutEffect(() => {
    const scroller = view.dom.parentElement!
    function place() {
      const { style, offsetWidth, offsetHeight } = panel.current!
      const frame = scroller.getBoundingClientRect()
      const start = view.coordsAtPos(from)
      const { bottom } = view.coordsAtPos(to, -1)
      const isBelow = kind === 'link' || kind === 'image' || kind === 'formula'
      // Above a long table, the panel stays in view.
      const top = isBelow ? bottom + 6 : Math.min(bottom, Math.max(frame.top, start.top - offsetHeight - 14))
      style.top = `${Math.max(4, top - frame.top + scroller.scrollTop)}px`
      style.left = `${Math.max(8, Math.min(start.left - frame.left, scroller.clientWidth - offsetWidth - 8))}px`
    }
    place()
    // The text moves when the user enlarges the document while writing.
    const observer = new ResizeObserver(place)
    observer.observe(scroller)
    scroller.addEventListener('scroll', place)
    return () => {
      observer.disconnect()
      scroller.removeEventListener('scroll', place)
    }
  })

  // The browser only draws the selection of the field that has the focus.
  useLayoutEffect(() => {
    if (!isNew) return
    const range = new Range()
    const [start, end] = [view.domAtPos(from, 1), view.domAtPos(to, -1)]
    range.setStart(start.node, start.offset)
    range.setEnd(end.node, end.offset)
    CSS.highlights.set('linked-text', new Highlight(range))
    return () => void CSS.highlights.delete('linked-text')
  })

  function change(name: string, value: string) {
    const tr = view.state.tr.setMeta('composition', step.current)
    const isRequired = name === 'href' || name === 'src' || name === 'source'
    if (isRequired && !value.trim()) return
    if (kind !== 'link') return view.dispatch(tr.setNodeAttribute(from, name, value || null))
    const address = value.trim()
    const setting = name === 'href' ? completeAddress(address) : value || null
    const changed = { ...attrs, reference: null, [name]: setting }
    // Without a text of its own, a link shows its address.
    if (name === 'href' && completeAddress(tr.doc.textBetween(from, to)) === attrs.href)
      tr.insertText(address, from, to)
    const end = tr.mapping.map(to)
    tr.removeMark(from, end, marks.link).addMark(from, end, marks.link.create(changed))
    view.dispatch(tr)
    onChange({ kind, from, to: end, attrs: changed })
  }

  function run(command: Command) {
    command(view.state, view.dispatch)
    view.focus()
  }

  function close(event: KeyboardEvent) {
    if ((event.key !== 'Enter' && event.key !== 'Escape') || event.nativeEvent.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    // While the link, picture or formula stays selected, the next letter would replace it.
    if (event.key === 'Enter' && (isNew || !view.state.selection.empty)) {
      const { tr } = view.state
      view.dispatch(tr.setSelection(TextSelection.create(tr.doc, to)))
    }
    onClose()
    view.focus()
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset does not shrink to its content
    <div
      ref={panel}
      role="group"
      aria-label={PANELS[kind].label}
      className="absolute z-10 flex max-w-[calc(100%-16px)] flex-wrap items-center gap-1 rounded-card border border-border bg-popover p-1 shadow-menu"
      onKeyDown={close}
      onFocus={() => {
        step.current = {}
      }}
      onBlur={({ relatedTarget }) => panel.current!.contains(relatedTarget) || onClose()}
    >
      {Object.entries(PANELS[kind].fields).map(([name, label]) => {
        const [, border, formula] = FORMULA.exec(attrs[name] ?? '')!
        const isEmbedded = name === 'src' && attrs.src!.startsWith('\u2060')
        return (
          <input
            key={`${kind} ${name} ${isNew || from}`}
            aria-label={label}
            placeholder={label}
            title={label}
            defaultValue={kind === 'formula' ? formula : (attrs[name] ?? '')}
            readOnly={isEmbedded}
            spellCheck={false}
            className="h-7 w-40 min-w-0 rounded-chip bg-surface px-2 text-body-sm outline-none placeholder:text-muted-foreground focus:ring-2 focus:ring-primary/40"
            onChange={({ target: { value } }) =>
              change(name, kind === 'formula' && value ? border + value + border : value)
            }
          />
        )
      })}
      {kind === 'link' && !isNew && (
        <IconButton
          label="取消链接"
          size="icon-xs"
          side="bottom"
          onClick={() => {
            view.dispatch(view.state.tr.removeMark(from, to, marks.link))
            view.focus()
          }}
        >
          <Unlink />
        </IconButton>
      )}
      {kind === 'table' &&
        TABLE_BUTTONS.map(({ label, icon: Icon, command }) => (
          <IconButton
            key={label}
            label={label}
            size="icon-xs"
            side="top"
            onMouseDown={event => event.preventDefault()}
            onClick={() => run(command)}
          >
            <Icon />
          </IconButton>
        ))}
    </div>
  )
}
