import { CFB } from '@e965/xlsx'
import htmlToDocx from '@turbodocx/html-to-docx'
import { parseHTML } from 'linkedom'
import { APP_NAME } from '../../common/settings'
import { serveRequests } from '../base/serve-requests'
import { MARGINS, PAGE_SIZE, TEXT_HEIGHT } from './docx-page'
import { fitColumns } from './docx-tables'

const INNERMOST_CELL = /<(t[hd])\b([^>]*)>((?:(?!<t[hd]\b).)*?)<\/\1>/gs
const BLOCK = /<(p|h\d|ul|ol|pre|blockquote|div|table)\b/
/** A link target that its author never closed, such as `<a name="x"/>`, holds the rest of the document. */
const LINK_OR_SPAN = /<(a|span)\b[^>]*>(.*?)<\/\1>/gs
/** The converter drops these elements together with their text. */
const DROPPED_FORMATTING = /(?<=<\/?)(?:kbd|samp|tt|var|q|ruby|rt|rp|picture)(?=>)/g
/** In a list item, it drops these blocks, too. */
const DROPPED_BLOCKS = /(?<=<\/?)(?:details|section|dl|dd)(?=[ >])/g
const DROPPED_TITLES = /(?<=<\/?)(?:summary|dt)(?=>)/g
const PICTURE = /<img\b(?:"[^"]*"|[^">])*>/g
const REMOTE_SOURCE = /\bsrc="(https?:[^"]*)"/
/** All remote pictures together. Those that take longer are left out. */
const PICTURES_TIMEOUT_MS = 10_000
/** XML does not allow these characters, not even escaped. Text copied from a PDF or a slide often has some. */
const INVALID_IN_XML = /[\0-\x08\v\f\x0e-\x1f\ufffe\uffff]/g
/** Underlined spaces, because the converter can draw lines only around tables. */
const RULE = `<p style="text-align: center"><u>${'&nbsp;'.repeat(70)}</u></p>`

/** Without a paragraph of its own, a cell would get a new one for each piece of formatted text. */
function withParagraph(cell: string, tag: string, attributes: string, content: string) {
  if (!content || BLOCK.test(content)) return cell
  const alignment = /\balign="(\w+)"/.exec(attributes)?.[1] ?? 'left'
  const text = tag === 'th' ? `<strong>${content}</strong>` : content
  return `<${tag}${attributes}><p style="text-align: ${alignment}">${text}</p></${tag}>`
}

/** The converter drops tables in list items, so each such list ends before the table and continues after it. */
function moveTablesOutOfLists(page: string) {
  const firstItem = page.search(/<li\b/)
  if (firstItem < 0 || !page.includes('<table', firstItem)) return page
  const { document } = parseHTML(page)
  for (let table: Element | null; (table = document.querySelector('li table')); ) {
    const item = table.closest('li')!
    const list = item.parentElement!
    const parts = [...item.childNodes]
    const followingParts = parts.slice(parts.findIndex(part => part.contains(table)))
    const items = [...list.children]
    const position = items.indexOf(item) + 1
    const rest = list.cloneNode() as Element
    rest.setAttribute('start', `${Number(list.getAttribute('start') ?? 1) + position}`)
    rest.append(...items.slice(position))
    list.after(...followingParts, ...(rest.children.length ? [rest] : []))
  }
  return document.toString()
}

/**
 * The converter ignores the style sheet, `em`, `hr` and checkboxes, and makes a single paragraph of a code block or a
 * quotation. Line breaks would not help there, because it writes them as invalid XML. In other formatted text, a `span`
 * prevents that.
 */
const withInlineLayout = (page: string) =>
  moveTablesOutOfLists(page)
    .replace(INVALID_IN_XML, '')
    // The converter takes the values of attributes literally.
    .replace(/<[a-z][^>]*>/g, tag => tag.replaceAll('&#x26;', '&'))
    .replace(DROPPED_FORMATTING, 'span')
    .replace(DROPPED_BLOCKS, 'div')
    .replace(DROPPED_TITLES, 'p')
    // The converter drops the blocks in these, and makes a link of a link target.
    .replace(LINK_OR_SPAN, (element, _, content) =>
      BLOCK.test(content) || /^<a(?![^>]* href=)/.test(element) ? content : element,
    )
    .replaceAll('<table>', '<table border="1" style="border-collapse: collapse">')
    .replace(/<pre>.*?<\/pre>/gs, block => block.replace(/\n(?!<\/code>)/g, '</code></pre><pre><code>'))
    .replace(/<blockquote>.*?<\/blockquote>/gs, quote =>
      quote.replaceAll('<p>', '<p style="margin-left: 24px">'),
    )
    .replace(/<\/?blockquote>/g, '')
    .replace(/<(\/?)em>/g, '<$1i>')
    .replace(/<input[^>]*>/g, box => (/ checked/.test(box) ? '☑' : '☐'))
    .replaceAll('<br>', '<span><br></span>')
    .replaceAll('<hr>', RULE)
    .replace(INNERMOST_CELL, withParagraph)

/** Leaves half an inch for the line that holds the picture. The unit is 1/635 twip. */
const MAX_PICTURE_HEIGHT = (TEXT_HEIGHT - 720) * 635

/** The converter fits pictures to the width of the page only, so that the end of a tall one would be cut off. */
const fitPictures = (xml: string) =>
  xml.replace(/(?<=<(?:wp:extent|a:ext) )cx="(\d+)" cy="(\d+)"/g, (size, width, height) => {
    const scale = MAX_PICTURE_HEIGHT / height
    return scale < 1 ? `cx="${Math.round(width * scale)}" cy="${MAX_PICTURE_HEIGHT}"` : size
  })

/** The converter declares the types of few pictures, and without them Word takes the file for damaged. */
function declarePictures(types: string, paths: string[]) {
  const extensions = new Set(paths.flatMap(path => /\/media\/.*\.(.+)$/.exec(path)?.[1] ?? []))
  const missing = [...extensions].filter(extension => !types.includes(`Extension="${extension}"`))
  // Many web sites call the type of their photos "image/jpg".
  const declare = (extension: string) =>
    `<Default Extension="${extension}" ContentType="image/${extension.replace('jpg', 'jpeg')}"/>`
  return types.replace('<Default', `${missing.map(declare).join('')}$&`)
}

function correctDocument(docx: Buffer): Buffer {
  const archive = CFB.read(docx, { type: 'buffer' })
  const types = CFB.find(archive, '[Content_Types].xml')
  types.content = Buffer.from(declarePictures(String(types.content), archive.FullPaths))
  const document = CFB.find(archive, 'document.xml')
  document.content = Buffer.from(fitColumns(fitPictures(String(document.content))))
  return CFB.write(archive, { type: 'buffer', fileType: 'zip' })
}

export interface Converted {
  bytes: Uint8Array
  missingPictures: number
}

/** The converter would load remote pictures one after the other, with several tries for each. */
async function embedRemotePictures(page: string) {
  const signal = AbortSignal.timeout(PICTURES_TIMEOUT_MS)
  const sources = new Set(
    [...page.matchAll(PICTURE)].flatMap(([picture]) => REMOTE_SOURCE.exec(picture)?.[1] ?? []),
  )
  const embedded = new Map<string, string>()
  const embed = async (source: string) => {
    const response = await fetch(source.replaceAll('&#x26;', '&'), { signal })
    const type = response.headers.get('content-type')?.split(';')[0] ?? ''
    const bytes = Buffer.from(await response.arrayBuffer())
    if (response.ok && type.startsWith('image/'))
      embedded.set(source, `data:${type};base64,${bytes.toString('base64')}`)
  }
  await Promise.allSettled([...sources].map(embed))
  return page.replace(PICTURE, picture =>
    picture.replace(REMOTE_SOURCE, (_, source) => `src="${embedded.get(source) ?? ''}"`),
  )
}

export async function convertToDocx(printPage: string): Promise<Converted> {
  let missingPictures = 0
  // In a link or in bold text, the converter fails on a missing picture or writes a file that Word takes for damaged.
  const page = (await embedRemotePictures(printPage)).replace(PICTURE, picture => {
    if (picture.includes('src="data:')) return picture
    missingPictures++
    return ''
  })
  const document = await htmlToDocx(withInlineLayout(page), null, {
    // Without these, the converter advertises itself.
    creator: APP_NAME,
    lastModifiedBy: APP_NAME,
    keywords: [],
    pageSize: PAGE_SIZE,
    margins: MARGINS,
    font: 'Times New Roman',
    fontSize: 22, // In half points.
    table: { row: { cantSplit: true } },
    lang: 'zh-CN',
  })
  return { bytes: correctDocument(document as Buffer), missingPictures }
}

serveRequests(convertToDocx)
