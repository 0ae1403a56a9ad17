import {
  Bold,
  Code,
  Heading,
  Italic,
  Link,
  List,
  ListChecks,
  ListOrdered,
  Minus,
  Quote,
  Redo2,
  SquareCode,
  Strikethrough,
  Undo2,
} from 'lucide-react'

/** The toolbar's groups: the editor's name of each button, with our icon for it. */
const groups = [
  { headings: Heading, bold: Bold, italic: Italic, strike: Strikethrough },
  { list: List, 'ordered-list': ListOrdered, check: ListChecks },
  { quote: Quote, line: Minus, code: SquareCode, 'inline-code': Code, link: Link },
  { undo: Undo2, redo: Redo2 },
]

export const toolbarIcons = groups.flatMap(group => Object.entries(group))

/** The tooltips open below, because the pane clips what lies above. Those at the edges open inwards. */
export const toolbarItems = groups
  .flatMap((group, index) => [
    '|',
    ...Object.keys(group).map(name => ({ name, icon: '', tipPosition: ['se', 's', 's', 'sw'][index] })),
  ])
  .slice(1)
