import { redo, undo } from '@tiptap/pm/history'
import type { Command } from '@tiptap/pm/state'
import {
  Bold,
  Code,
  Italic,
  List,
  ListChecks,
  ListOrdered,
  type LucideIcon,
  Minus,
  Quote,
  Redo2,
  SquareCode,
  Strikethrough,
  Undo2,
} from 'lucide-react'
import { insertRule, toggleCodeBlock, toggleFormat, toggleHeading, toggleList, toggleQuote } from './commands'

export interface ToolbarItem {
  name: string
  label: string
  icon: LucideIcon
  /** In ProseMirror's notation. "Mod" is the command key on macOS and the control key elsewhere. */
  shortcut: string
  command: Command
  /** What `findActiveFormats` calls it. */
  format?: string
}

/** The toolbar's groups. The heading menu stands before the first, and the link button after the third. */
export const toolbarGroups: ToolbarItem[][] = [
  [
    {
      name: 'bold',
      label: '粗体',
      icon: Bold,
      shortcut: 'Mod-b',
      command: toggleFormat('bold'),
      format: 'bold',
    },
    {
      name: 'italic',
      label: '斜体',
      icon: Italic,
      shortcut: 'Mod-i',
      command: toggleFormat('italic'),
      format: 'italic',
    },
    {
      name: 'strike',
      label: '删除线',
      icon: Strikethrough,
      shortcut: 'Mod-d',
      command: toggleFormat('strike'),
      format: 'strike',
    },
  ],
  [
    {
      name: 'list',
      label: '无序列表',
      icon: List,
      shortcut: 'Mod-l',
      command: toggleList('bullet'),
      format: 'bullet',
    },
    {
      name: 'ordered-list',
      label: '有序列表',
      icon: ListOrdered,
      shortcut: 'Mod-o',
      command: toggleList('ordered'),
      format: 'ordered',
    },
    {
      name: 'check',
      label: '任务列表',
      icon: ListChecks,
      shortcut: 'Mod-j',
      command: toggleList('task'),
      format: 'task',
    },
  ],
  [
    {
      name: 'quote',
      label: '引用',
      icon: Quote,
      shortcut: 'Mod-;',
      command: toggleQuote,
      format: 'blockquote',
    },
    { name: 'line', label: '分隔线', icon: Minus, shortcut: 'Mod-Shift-h', command: insertRule },
    {
      name: 'code',
      label: '代码块',
      icon: SquareCode,
      shortcut: 'Mod-u',
      command: toggleCodeBlock,
      format: 'codeBlock',
    },
    {
      name: 'inline-code',
      label: '行内代码',
      icon: Code,
      shortcut: 'Mod-g',
      command: toggleFormat('code'),
      format: 'code',
    },
  ],
  [
    { name: 'undo', label: '撤销', icon: Undo2, shortcut: 'Mod-z', command: undo },
    { name: 'redo', label: '重做', icon: Redo2, shortcut: 'Mod-y', command: redo },
  ],
]

export const LINK_SHORTCUT = 'Mod-k'

export const headingLevels = ['一级标题', '二级标题', '三级标题', '四级标题', '五级标题', '六级标题'].map(
  (label, index) => ({
    label,
    level: index + 1,
    shortcut: `Mod-Alt-${index + 1}`,
    command: toggleHeading(index + 1),
  }),
)

export const toolbarShortcuts: Record<string, Command> = {
  'Mod-Shift-z': redo,
  ...Object.fromEntries(
    [...toolbarGroups.flat(), ...headingLevels].map(({ shortcut, command }) => [shortcut, command]),
  ),
}

/** Returns a shortcut as the keyboard shows it. */
export function formatShortcut(shortcut: string) {
  const isMac = /Mac/.test(navigator.platform)
  return isMac
    ? shortcut.replace('Mod-', '⌘').replace('Shift-', '⇧').replace('Alt-', '⌥').toUpperCase()
    : shortcut
        .replace('Mod', 'Ctrl')
        .replaceAll('-', '+')
        .replace(/\w$/, key => key.toUpperCase())
}
