// Runs in a world of its own beside a foreign page: the page shares its document with it, but sees none of this.
import type { Box, ChoiceList, PageReport } from './messages'

let report: PageReport = {}
let deliver: (() => void) | undefined
let list: HTMLSelectElement | undefined
const last: Record<string, string> = {}

/** Resolves as soon as there is something new. */
export async function nextReport(): Promise<PageReport> {
  if (!Object.keys(report).length)
    await new Promise<void>(resolve => {
      deliver = resolve
    })
  const news = report
  report = {}
  return news
}

function tell<K extends keyof PageReport>(key: K, value: PageReport[K]) {
  const text = JSON.stringify(value)
  if (last[key] === text) return
  last[key] = text
  report[key] = value
  deliver?.()
}

export function choose(index: number) {
  if (!list || list.selectedIndex === index) return
  list.selectedIndex = index
  for (const type of ['input', 'change']) list.dispatchEvent(new Event(type, { bubbles: true }))
}

const drawing = new CSSStyleSheet()

/** A caret that blinks would draw the page anew twice a second; none is due while the user works elsewhere. */
export function setFocus(hasFocus: boolean) {
  drawing.replaceSync(
    hasFocus ? '* { caret-animation: manual }' : '* { caret-color: transparent !important }',
  )
}

function boxOf({ x, y, width, height }: DOMRect): Box {
  const left = Math.max(0, x)
  const top = Math.max(0, y)
  return {
    x: left,
    y: top,
    width: Math.max(0, Math.min(x + width, innerWidth) - left),
    height: Math.max(0, Math.min(y + height, innerHeight) - top),
  }
}

const innermostFocus = () => {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  return element as HTMLElement | null
}

const isField = (element: HTMLElement) =>
  element.isContentEditable || /^(INPUT|TEXTAREA|SELECT|IFRAME)$/.test(element.tagName)

function tellField() {
  const element = innermostFocus()
  if (!element || !isField(element)) return tell('field', null)
  const box = boxOf(element.getBoundingClientRect())
  const selection = element.isContentEditable ? getSelection() : null
  const { scrollHeight, clientHeight, scrollWidth, clientWidth } = document.scrollingElement ?? element
  const caret = selection?.rangeCount ? selection.getRangeAt(0).getBoundingClientRect() : undefined
  tell('field', {
    box,
    caret: caret?.height ? boxOf(caret) : { ...box, width: 0 },
    isOnScrollingPage: scrollHeight > clientHeight || scrollWidth > clientWidth,
  })
}

let isFieldDue = false
function fieldMayHaveMoved() {
  if (isFieldDue) return
  isFieldDue = true
  queueMicrotask(() => {
    isFieldDue = false
    tellField()
  })
}

/** "auto" leaves the choice to the browser, which shows a text cursor above text. */
function cursorAt(event: MouseEvent): string {
  const element = event.composedPath()[0]
  if (!(element instanceof Element)) return 'default'
  const { cursor, userSelect } = getComputedStyle(element)
  if (cursor !== 'auto') return cursor
  if (userSelect === 'none') return 'default'
  const position = document.caretPositionFromPoint(event.clientX, event.clientY)
  if (position?.offsetNode.nodeType !== Node.TEXT_NODE) return 'default'
  const text = document.createRange()
  text.selectNodeContents(position.offsetNode)
  const isOnText = [...text.getClientRects()].some(
    ({ left, right, top, bottom }) =>
      event.clientX >= left && event.clientX <= right && event.clientY >= top && event.clientY <= bottom,
  )
  return isOnText ? 'text' : 'default'
}

/** The engine would open the list as a window of its own, which nobody sees: the user's window shows it instead. */
function showChoices(event: MouseEvent) {
  const select = event.composedPath()[0]
  if (!(select instanceof HTMLSelectElement) || select.multiple || select.size > 1) return
  if (event.defaultPrevented || event.button !== 0 || select.disabled) return
  event.preventDefault()
  select.focus()
  list = select
  const choices: ChoiceList = {
    box: boxOf(select.getBoundingClientRect()),
    selected: select.selectedIndex,
    options: [...select.options].map(({ label, disabled, parentElement }) => ({
      label,
      group: parentElement instanceof HTMLOptGroupElement ? parentElement.label : undefined,
      isDisabled: disabled || (parentElement instanceof HTMLOptGroupElement && parentElement.disabled),
    })),
  }
  last.choices = ''
  tell('choices', choices)
}

function tellHead() {
  tell('title', document.title)
  const links = document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')
  const icons = [...links].map(link => link.href).filter(Boolean)
  if (!icons.length && location.protocol.startsWith('http')) icons.push(`${location.origin}/favicon.ico`)
  tell('icons', icons)
}

function watchHead() {
  tellHead()
  if (document.head)
    new MutationObserver(tellHead).observe(document.head, {
      childList: true,
      subtree: true,
      characterData: true,
      attributeFilter: ['href', 'rel'],
    })
}

if (document.readyState === 'loading')
  document.addEventListener('DOMContentLoaded', watchHead, { once: true })
else watchHead()
document.adoptedStyleSheets.push(drawing)
addEventListener('mousemove', event => tell('cursor', cursorAt(event)), { capture: true, passive: true })
addEventListener('mousedown', showChoices)
for (const type of ['focusin', 'focusout', 'input', 'scroll', 'resize'])
  addEventListener(type, fieldMayHaveMoved, { capture: true, passive: true })
document.addEventListener('selectionchange', fieldMayHaveMoved)
fieldMayHaveMoved()
// Only there on secure pages.
globalThis.cookieStore?.addEventListener('change', () => {
  last.hasNewCookies = ''
  tell('hasNewCookies', true)
})
