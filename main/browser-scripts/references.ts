import { findAll, findElement, fullText } from './_components'
import { findSinceQuestion } from './_conversation'

/** A page that an answer cites, as shown on the chat page. */
export interface PageReference {
  link: string
  title: string
  snippet: string
  published_at: string
}

interface FieldRule {
  selector?: string | readonly string[]
  /** Extracts the first capture group, or else the whole match, from the text. */
  regex?: string
}

/** Where to find the title, snippet and date inside a reference entry. */
export interface ReferenceFields {
  title?: FieldRule
  snippet?: FieldRule
  date?: FieldRule & {
    /** A pattern that matches a date and captures its components. */
    datePattern?: string
    /** The template that joins the date's components, such as "$1-$2-$3". */
    dateFormat?: string
  }
}

const usualSelectors = {
  title: ['[class*="title"]', '[class*="header"]'],
  snippet: ['[class*="content"]', '[class*="snippet"]', '[class*="desc"]'],
}
/** Links that only run a script are cards, which store their URL elsewhere. */
const links = 'a[href]:not([href^="javascript:" i], [href^="#"])'
const isoDate = /^(\d{4})[/-](\d{2})[/-](\d{2})$/
/** Matches generated class names, which change with every build of a site. */
const hashedClass = /\._[0-9a-f]{5,}/

/** Reads the cited pages from the elements that match the selector, without duplicate URLs. */
export default function references({
  selector,
  earlier,
  extractFields: fields = {},
}: {
  selector: string
  /** The texts of matches that belong to earlier answers. */
  earlier?: readonly string[]
  extractFields?: ReferenceFields
}): PageReference[] {
  if (hashedClass.test(selector))
    throw new Error(
      `extractReferences: 选择器 "${selector}" 是 CSS module 哈希值，每次构建都会变化。请使用语义化选择器（如 .search-view-card__title、[class*="source"] 等）`,
    )
  const containers = findSinceQuestion(selector, earlier)
  if (!containers.length) throw new Error(`extractReferences: 未找到匹配元素 "${selector}"`)

  const found = new Map<string, PageReference>()
  const add = (element: Element, link: string, title: () => string) => {
    if (!link || found.has(link)) return
    const snippet = fieldText(element, fields.snippet, usualSelectors.snippet)
    found.set(link, { link, title: title(), snippet, published_at: dateIn(element, fields.date) })
  }
  const titleIn = (element: Element) => fieldText(element, fields.title, usualSelectors.title)

  for (const container of containers)
    for (const link of within(container, links) as HTMLAnchorElement[])
      add(link, link.href, () => titleIn(link))
  if (!found.size)
    for (const container of containers)
      for (const element of dataCarriers(container)) {
        const { link, title } = readData(element)
        add(element, link, () => title || titleIn(element) || fullText(element).trim().split('\n')[0].trim())
      }

  const entries = [...found.values()]
  requireCitations(entries, selector)
  return entries
}

const within = (container: Element, selector: string) => [
  ...(container.matches(selector) ? [container] : []),
  ...findAll(selector, container),
]

/** Bare links, or links that all stay on the same site, mean that the selector matched the wrong element. */
function requireCitations(entries: readonly PageReference[], selector: string) {
  if (!entries.length) throw new Error(`extractReferences: 选择器 "${selector}" 未找到任何链接`)
  if (!entries.some(({ title, snippet }) => title || snippet))
    throw new Error(
      `extractReferences: 提取到 ${entries.length} 条链接但全部没有标题和摘要，可能匹配了错误的容器"${selector}"。引用来源应是结构化搜索结果（含标题+URL+摘要）`,
    )
  const { hostname } = location
  if (!entries.some(({ link }) => URL.canParse(link) && new URL(link).hostname !== hostname))
    throw new Error(
      `extractReferences: 提取到 ${entries.length} 条链接但全部来自当前页面域名("${hostname}")，可能匹配了错误的容器"${selector}"`,
    )
}

/** Cards without links store their URL in one of these attributes. */
const dataAttributes = ['data-click-extra', 'data-url', 'data-ref-url']

const dataCarriers = (container: Element) =>
  new Set([
    ...dataAttributes.flatMap(name => findAll(`[${name}]`, container)),
    ...(dataAttributes.some(name => container.getAttribute(name)) ? [container] : []),
  ])

function readData(element: Element): { link: string; title: string } {
  const extra = parseExtra(element.getAttribute('data-click-extra'))
  const link = extra?.url || extra?.ref_url
  return {
    link: String(link || element.getAttribute('data-url') || element.getAttribute('data-ref-url') || ''),
    title: String(extra?.title || ''),
  }
}

const entities: [string, string][] = [
  ['&quot;', '"'],
  ['&amp;', '&'],
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&#39;', "'"],
  ['&apos;', "'"],
]

function parseExtra(text: string | null): Record<string, unknown> | undefined {
  try {
    return JSON.parse(
      entities.reduce((decoded, [entity, character]) => decoded.replaceAll(entity, character), text ?? ''),
    )
  } catch {
    return undefined
  }
}

const firstInside = (element: Element, selectors: string | readonly string[] = []) => {
  for (const selector of [selectors].flat()) {
    const found = findElement(selector, element)
    if (found) return fullText(found).trim()
  }
}

function fieldText(element: Element, rule: FieldRule | undefined, usual: readonly string[]) {
  return cut(firstInside(element, rule?.selector) ?? firstInside(element, usual) ?? '', rule?.regex)
}

function cut(text: string, regex: string | undefined) {
  if (!regex) return text
  const match = new RegExp(regex).exec(text)
  return match ? (match[1] ?? match[0]) : ''
}

function dateIn(element: Element, rule: ReferenceFields['date'] = {}) {
  const pattern = rule.datePattern ? new RegExp(rule.datePattern) : isoDate
  const text =
    firstInside(element, rule.selector) ||
    findAll('span, time', element)
      .map(found => fullText(found).trim())
      .find(text => pattern.test(text)) ||
    ''
  const date = cut(text, rule.regex)
  const parts = pattern.exec(date)
  if (!parts || parts.length === 1) return date
  return (rule.dateFormat ?? '$1-$2-$3').replace(/\$(\d)/g, (_, number) => parts[number] ?? '')
}
