import { type DOMOutputSpec, type MarkSpec, type Node, type NodeSpec, Schema } from '@tiptap/pm/model'

const plainMark = (element: string, ...others: string[]): MarkSpec => ({
  parseDOM: [element, ...others].map(tag => ({ tag })),
  toDOM: () => [element, 0],
})

/** Text that is shown and saved as it was written. */
const sourceText: NodeSpec = { content: 'text*', marks: '', code: true, defining: true }

const cell = (element: 'td' | 'th'): NodeSpec => ({
  content: 'inline*',
  isolating: true,
  tableRole: element === 'td' ? 'cell' : 'header_cell',
  attrs: {
    align: { default: null },
    colspan: { default: 1 },
    rowspan: { default: 1 },
    colwidth: { default: null },
  },
  parseDOM: [
    {
      tag: element,
      getAttrs: (element: HTMLElement) => ({
        align:
          ['left', 'center', 'right'].find(
            side => side === (element.style.textAlign || element.getAttribute('align')),
          ) ?? null,
      }),
    },
  ],
  toDOM: ({ attrs }) => [element, attrs.align ? { align: attrs.align } : {}, 0],
})

const isWebAddress = (href: string) => /^(https?:|mailto:|tel:|[^:]*$)/i.test(href)

const nodes = {
  doc: { content: 'frontMatter? block+' },
  paragraph: { group: 'block', content: 'inline*', parseDOM: [{ tag: 'p' }], toDOM: () => ['p', 0] },
  heading: {
    group: 'block',
    content: 'inline*',
    defining: true,
    attrs: { level: { default: 1 } },
    parseDOM: [1, 2, 3, 4, 5, 6].map(level => ({ tag: `h${level}`, attrs: { level } })),
    toDOM: ({ attrs }) => [`h${attrs.level}`, 0],
  },
  blockquote: {
    group: 'block',
    content: 'block+',
    defining: true,
    parseDOM: [{ tag: 'blockquote' }],
    toDOM: () => ['blockquote', 0],
  },
  bulletList: {
    group: 'block list',
    content: 'listItem+',
    attrs: { isLoose: { default: false } },
    parseDOM: [{ tag: 'ul' }],
    toDOM: () => ['ul', 0],
  },
  orderedList: {
    group: 'block list',
    content: 'listItem+',
    attrs: { isLoose: { default: false }, start: { default: 1 } },
    parseDOM: [
      { tag: 'ol', getAttrs: (list: HTMLElement) => ({ start: Number(list.getAttribute('start') ?? 1) }) },
    ],
    toDOM: ({ attrs: { start } }) => ['ol', start === 1 ? {} : { start }, 0],
  },
  listItem: {
    content: 'block+',
    defining: true,
    attrs: { isLoose: { default: false }, isDone: { default: null } },
    parseDOM: [
      {
        tag: 'li',
        getAttrs: (item: HTMLElement) => ({
          isDone:
            item.querySelector<HTMLInputElement>(
              ':scope > input[type=checkbox], :scope > :is(p, label) > input[type=checkbox]',
            )?.checked ?? null,
        }),
      },
    ],
    toDOM: ({ attrs: { isDone } }): DOMOutputSpec =>
      isDone === null
        ? ['li', 0]
        : [
            'li',
            { 'data-task': '' },
            [
              'input',
              {
                type: 'checkbox',
                contenteditable: 'false',
                'aria-label': '已完成',
                ...(isDone && { checked: '' }),
              },
            ],
            ['div', 0],
          ],
  },
  codeBlock: {
    ...sourceText,
    group: 'block',
    attrs: { language: { default: null }, meta: { default: null } },
    parseDOM: [
      {
        tag: 'pre',
        preserveWhitespace: 'full',
        getAttrs: (pre: HTMLElement) => ({
          language:
            /\blanguage-(\S+)/.exec(`${pre.className} ${pre.firstElementChild?.className}`)?.[1] ?? null,
        }),
      },
    ],
    toDOM: ({ attrs: { language } }) => [
      'pre',
      { spellcheck: 'false' },
      ['code', language ? { class: `language-${language}` } : {}, 0],
    ],
  },
  horizontalRule: { group: 'block', parseDOM: [{ tag: 'hr' }], toDOM: () => ['hr'] },
  table: {
    group: 'block',
    content: 'tableRow+',
    isolating: true,
    tableRole: 'table',
    parseDOM: [{ tag: 'table' }],
    toDOM: () => ['table', ['tbody', 0]],
  },
  tableRow: {
    content: '(tableCell | tableHeader)+',
    tableRole: 'row',
    // Whatever is typed between two cells would become a cell of its own.
    allowGapCursor: false,
    parseDOM: [{ tag: 'tr' }],
    toDOM: () => ['tr', 0],
  },
  tableCell: cell('td'),
  tableHeader: cell('th'),
  /** A block without an editable form, such as HTML, a formula or a definition. Its text is its Markdown. */
  sourceBlock: {
    ...sourceText,
    group: 'block',
    parseDOM: [{ tag: 'pre[data-source=block]', preserveWhitespace: 'full', priority: 60 }],
    toDOM: () => ['pre', { 'data-source': 'block' }, 0],
  },
  frontMatter: {
    ...sourceText,
    isolating: true,
    selectable: false,
    // An attribute without a default keeps ProseMirror from creating such a node by itself.
    attrs: { isFirst: {} },
    parseDOM: [
      { tag: 'pre[data-source=front]', preserveWhitespace: 'full', priority: 60, attrs: { isFirst: true } },
    ],
    toDOM: () => ['pre', { 'data-source': 'front' }, 0],
  },
  text: { group: 'inline' },
  hardBreak: {
    group: 'inline',
    inline: true,
    selectable: false,
    // A soft break is a mere line feed in the Markdown text.
    attrs: { isSoft: { default: false } },
    parseDOM: [{ tag: 'br', getAttrs: (br: HTMLElement) => ({ isSoft: br.hasAttribute('data-soft') }) }],
    toDOM: ({ attrs }) => ['br', attrs.isSoft ? { 'data-soft': '' } : {}],
    leafText: () => '\n',
  },
  image: {
    group: 'inline',
    inline: true,
    draggable: true,
    attrs: { src: {}, alt: { default: null }, title: { default: null }, reference: { default: null } },
    parseDOM: [
      {
        tag: 'img[src]',
        getAttrs: (image: HTMLElement) => ({
          src: image.getAttribute('src'),
          alt: image.getAttribute('alt'),
          title: image.getAttribute('title'),
        }),
      },
    ],
    toDOM: ({ attrs: { src, alt, title } }) => ['img', { src, alt, title }],
  },
  formula: {
    group: 'inline',
    inline: true,
    attrs: { source: {} },
    parseDOM: [
      { tag: 'code[data-source=formula]', priority: 60, getAttrs: code => ({ source: code.textContent }) },
    ],
    toDOM: ({ attrs }) => ['code', { 'data-source': 'formula' }, attrs.source],
    leafText: ({ attrs }) => attrs.source,
  },
} satisfies Record<string, NodeSpec>

const marks = {
  link: {
    inclusive: false,
    attrs: { href: {}, title: { default: null }, reference: { default: null } },
    parseDOM: [
      {
        tag: 'a[href]',
        getAttrs: (link: HTMLElement) => {
          const href = link.getAttribute('href')!
          return isWebAddress(href) && { href, title: link.getAttribute('title') }
        },
      },
    ],
    toDOM: ({ attrs: { href, title } }) => ['a', { ...(isWebAddress(href) && { href }), title }, 0],
  },
  bold: {
    parseDOM: [
      { tag: 'strong' },
      { tag: 'b', getAttrs: ({ style }: HTMLElement) => style.fontWeight !== 'normal' && null },
      { style: 'font-weight', getAttrs: weight => /^(bold(er)?|[6-9]\d\d)$/.test(weight) && null },
    ],
    toDOM: () => ['strong', 0],
  },
  italic: plainMark('em', 'i'),
  strike: plainMark('s', 'del', 'strike'),
  code: { ...plainMark('code'), code: true },
  /** HTML and footnote references within a line. They are saved as they are shown. */
  source: {
    inclusive: false,
    parseDOM: [{ tag: 'code[data-source=inline]', priority: 60 }],
    toDOM: () => ['code', { 'data-source': 'inline' }, 0],
  },
} satisfies Record<string, MarkSpec>

export const schema = new Schema<keyof typeof nodes, keyof typeof marks>({ nodes, marks })

export const isList = (node: Node) =>
  node.type === schema.nodes.bulletList || node.type === schema.nodes.orderedList

/** Text of a code block, of a source or of front matter, which takes neither formats nor pictures. */
export const isSourceText = (node: Node) => !!node.type.spec.code

export const isCell = ({ type }: Node) => type === schema.nodes.tableCell || type === schema.nodes.tableHeader
