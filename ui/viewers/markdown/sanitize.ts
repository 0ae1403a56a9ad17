export const PREVIEW = '.vditor-wysiwyg__preview'

const words = (list: string) => new Set(list.trim().split(/\s+/))

const ALLOWED_TAGS = words(`
  a abbr b blockquote br caption center code col colgroup dd del details div dl dt em figcaption figure font
  h1 h2 h3 h4 h5 h6 hr i img input ins kbd li mark ol p pre s section small span strike strong sub summary sup
  table tbody td tfoot th thead tr u ul wbr`)

const ALLOWED_ATTRIBUTES = words(
  'align alt aria-label checked color colspan contenteditable height open rowspan src start title type width',
)

/** These attributes are kept only with the values that the editor itself gives them, or with a harmless address. */
const ALLOWED_VALUES: Record<string, RegExp> = {
  class: /^((vditor-|language-)\S*(\s+|$))*$/,
  href: /^(https?:|mailto:|tel:|[^:]*$)/i,
  id: /^wysiwyg-/,
  style: /^display: ?none;?$/,
}

const isAllowed = ({ name, value }: Attr) =>
  name.startsWith('data-') ||
  ALLOWED_ATTRIBUTES.has(name) ||
  (Object.hasOwn(ALLOWED_VALUES, name) && ALLOWED_VALUES[name].test(value))

/**
 * Parses the editor's HTML and removes what a document from outside must not show. The editor's own sanitizer
 * lets frames, forms and style sheets through. The source of an HTML block is text, so it is kept.
 */
export function parseSafely(html: string) {
  const template = Object.assign(document.createElement('template'), { innerHTML: html })
  for (const element of template.content.querySelectorAll('*')) {
    const isField = element.localName === 'input' && element.getAttribute('type') !== 'checkbox'
    if (isField || !ALLOWED_TAGS.has(element.localName)) element.remove()
    else
      for (const attribute of [...element.attributes])
        if (!isAllowed(attribute)) element.removeAttributeNode(attribute)
  }
  // The editor writes addresses without angle brackets, so a space would end them.
  for (const name of ['src', 'href'])
    for (const element of template.content.querySelectorAll(`[${name}*=" "]`))
      element.setAttribute(name, element.getAttribute(name)!.replaceAll(' ', '%20'))
  // The editor shows inline HTML as code, but a <br> is how a model breaks a line in a table cell.
  for (const code of template.content.querySelectorAll(':is(p, li, td, th) code[data-type=html-inline]'))
    if (/^\u200b?<br\s*\/?>$/i.test(code.textContent)) code.replaceWith(document.createElement('br'))
  // Diagrams are shown as code, because their renderers evaluate the text or send it to a server.
  for (const diagram of template.content.querySelectorAll(
    `${PREVIEW} > div[class^=language-]:not(.language-math)`,
  ))
    diagram.replaceWith(Object.assign(document.createElement('code'), { textContent: diagram.textContent }))
  // Code with a height limit gets no copy button, whose inline handlers the content policy refuses.
  for (const code of template.content.querySelectorAll<HTMLElement>(`${PREVIEW} > code`))
    code.style.maxHeight = '1000000px'
  return template
}
