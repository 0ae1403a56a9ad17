const words = (list: string) => new Set(list.trim().split(/\s+/))

const ALLOWED_TAGS = words(`
  a abbr b blockquote br caption center code col colgroup dd del details div dl dt em figcaption figure font
  h1 h2 h3 h4 h5 h6 hr i img ins kbd li mark ol p pre s section small span strike strong sub summary sup
  table tbody td tfoot th thead tr u ul`)

const ALLOWED_ATTRIBUTES = words('align alt color colspan height open rowspan src start title width')

const isAllowed = ({ name, value }: Attr) =>
  ALLOWED_ATTRIBUTES.has(name) || (name === 'href' && /^(https?:|mailto:|tel:|[^:]*$)/i.test(value))

/** Parses HTML and removes what a document from outside must not show, such as frames, forms and styles. */
export function parseSafely(html: string) {
  const template = Object.assign(document.createElement('template'), { innerHTML: html })
  for (const element of template.content.querySelectorAll('*'))
    if (!ALLOWED_TAGS.has(element.localName)) element.remove()
    else
      for (const attribute of [...element.attributes])
        if (!isAllowed(attribute)) element.removeAttributeNode(attribute)
  return template.content
}
