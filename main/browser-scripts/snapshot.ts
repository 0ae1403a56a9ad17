import { sliceText } from '../../common/slice-text'
import { allElements, elementAt, isRenderedWithin, quickText } from './_components'
import { BANNER_ID, OVERLAY_ID } from './_overlay'
import { readPageText } from './_page-text'
import { REF_ATTRIBUTE } from './_refs'

export interface PageSnapshot {
  url: string
  title: string
  /** The first 5000 characters of the page's rendered text. */
  visibleText: string
  /** At most 100 elements, with those fully inside the viewport first. */
  interactiveElements: InteractiveElement[]
  scrollPosition: { x: number; y: number }
  viewportSize: { width: number; height: number }
}

export interface InteractiveElement {
  /** Identifies the element in page actions until the next snapshot. */
  ref: string
  tag: string
  text: string
  role: string | null
  placeholder: string | null
  href: string | null
  id: string | null
  className: string | null
  attributes: Record<string, string>
  boundingBox: { x: number; y: number; width: number; height: number }
  inViewport: boolean
}

const LISTED_ELEMENTS = 100
const ELEMENT_TEXT_LENGTH = 100
const PAGE_TEXT_LENGTH = 5000

const interactiveRoles = new Set(
  'button link tab menuitem option checkbox radio switch slider textbox searchbox combobox spinbutton treeitem gridcell'.split(
    ' ',
  ),
)
const interactiveTags = new Set('a button input textarea select summary details option optgroup'.split(' '))
const reportedAttributes = 'type name value class data-testid aria-label title alt src'.split(' ')

/** Numbers the usable elements at the current scroll position and returns what the page shows. */
export default function snapshot(): PageSnapshot {
  for (const element of allElements()) element.removeAttribute(REF_ATTRIBUTE)

  // Our overlay and banner are not part of the page, and hit tests must reach the elements beneath them.
  const ours = document.querySelectorAll<HTMLElement>(`#${OVERLAY_ID}, #${BANNER_ID}`)
  for (const element of ours) element.style.display = 'none'
  try {
    const found = findUsableElements()
    found.forEach(({ element }, index) => element.setAttribute(REF_ATTRIBUTE, String(index + 1)))
    return {
      url: location.href,
      title: document.title,
      visibleText: sliceText(readPageText(), 0, PAGE_TEXT_LENGTH),
      interactiveElements: [...found.filter(isInViewport), ...found.filter(each => !isInViewport(each))]
        .slice(0, LISTED_ELEMENTS)
        .map(describe),
      scrollPosition: { x: scrollX, y: scrollY },
      viewportSize: { width: innerWidth, height: innerHeight },
    }
  } finally {
    for (const element of ours) element.style.display = ''
  }
}

interface Found {
  element: Element
  box: DOMRect
}

/** Returns the usable elements in document order. It only reads the DOM, so layout is computed once. */
function findUsableElements(): Found[] {
  const found: Found[] = []
  for (const element of allElements()) {
    const box = element.getBoundingClientRect()
    if (!box.width || !box.height) continue
    // Do the cheapest test first: most elements of a long page are out of view.
    const points = visiblePoints(box)
    if (!points.length) continue
    const style = getComputedStyle(element)
    if (style.display === 'none' || style.visibility === 'hidden' || style.opacity === '0') continue
    if (isInteractive(element, style) && isOnTop(element, points)) found.push({ element, box })
  }
  return found
}

function isInteractive(element: Element, style: CSSStyleDeclaration) {
  return (
    interactiveRoles.has(element.getAttribute('role') ?? '') ||
    interactiveTags.has(element.localName.toLowerCase()) ||
    element.hasAttribute('tabindex') ||
    element.getAttribute('contenteditable') === 'true' ||
    element.hasAttribute('onclick') ||
    !!element.getAttribute('aria-haspopup') ||
    style.cursor === 'pointer' ||
    (style.userSelect === 'none' && !element.childElementCount)
  )
}

/** Returns the element's hit-test points that are inside the viewport. */
function visiblePoints({ left, top, width, height }: DOMRect): [x: number, y: number][] {
  const y = top + height / 2
  if (y < 0 || y >= innerHeight) return []
  return [0.5, 0.2, 0.8]
    .map((part): [number, number] => [left + width * part, y])
    .filter(([x]) => x >= 0 && x < innerWidth)
}

const isOnTop = (element: Element, points: [number, number][]) =>
  points.some(([x, y]) => {
    const top = elementAt(x, y)
    return top !== null && (isRenderedWithin(top, element) || isRenderedWithin(element, top))
  })

const isInViewport = ({ box }: Found) =>
  box.top >= 0 && box.left >= 0 && box.bottom <= innerHeight && box.right <= innerWidth

function describe(found: Found): InteractiveElement {
  const { element, box } = found
  return {
    ref: element.getAttribute(REF_ATTRIBUTE)!,
    tag: element.tagName.toLowerCase(),
    text: shorten(quickText(element)),
    role: element.getAttribute('role'),
    placeholder: element.getAttribute('placeholder'),
    href: element.getAttribute('href'),
    id: element.id || null,
    className: element.getAttribute('class'),
    attributes: attributesOf(element),
    boundingBox: { x: box.x, y: box.y, width: box.width, height: box.height },
    inViewport: isInViewport(found),
  }
}

const shorten = (text: string) => sliceText(text, 0, ELEMENT_TEXT_LENGTH)

function attributesOf(element: Element) {
  const attributes: Record<string, string> = {}
  for (const name of reportedAttributes) {
    const value = element.getAttribute(name)
    if (value) attributes[name] = value
  }
  for (const { name, value } of element.attributes)
    if (name.startsWith('data-') && !(name in attributes)) attributes[name] = value
  return attributes
}
