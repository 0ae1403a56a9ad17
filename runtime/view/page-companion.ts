// Runs in an isolated world in every document of an external page. It shares the DOM, but the page cannot see it.
import { watchPickers } from './companion-pickers'
import { type Box, dialogToTell, longestDialogText, type PageReport } from './messages'

export { pick } from './companion-pickers'

let report: PageReport = {}
let deliver: (() => void) | undefined
const last: Record<string, string> = {}

/** Resolves as soon as there is something to report. */
export async function nextReport(): Promise<PageReport> {
  if (!Object.keys(report).length)
    await new Promise<void>(resolve => {
      deliver = resolve
    })
  const news = report
  report = {}
  return news
}

function send<K extends keyof PageReport>(key: K, value: PageReport[K]) {
  report[key] = value
  deliver?.()
}

function sendIfChanged<K extends keyof PageReport>(key: K, value: PageReport[K]) {
  const text = JSON.stringify(value)
  if (last[key] === text) return
  last[key] = text
  send(key, value)
}

const drawing = new CSSStyleSheet()

/** Stops the caret from blinking, which would cause two frames a second, and hides it while the view has no focus. */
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

function reportField() {
  const element = innermostFocus()
  if (!element || !isField(element)) return sendIfChanged('field', null)
  const box = boxOf(element.getBoundingClientRect())
  const selection = element.isContentEditable ? getSelection() : null
  const { scrollHeight, clientHeight, scrollWidth, clientWidth } = document.scrollingElement ?? element
  const caret = selection?.rangeCount ? selection.getRangeAt(0).getBoundingClientRect() : undefined
  sendIfChanged('field', {
    box,
    caret: caret?.height ? boxOf(caret) : { ...box, width: 0 },
    isOnScrollingPage: scrollHeight > clientHeight || scrollWidth > clientWidth,
  })
}

let isFieldDue = false
function fieldMayHaveMoved() {
  if (isFieldDue) return
  isFieldDue = true
  // The page's own handlers of the same event run first. They often resize a field with its text.
  setTimeout(() => {
    isFieldDue = false
    reportField()
  })
}

/** Returns the cursor under the pointer. For "auto" it imitates the browser, which shows a text cursor over text. */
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

/** These navigations make no request that the runtime could intercept, so they are cancelled where they start. */
function refuseForeignScheme(event: NavigateEvent) {
  const { url, sameDocument } = event.destination
  const allowed = window === top ? /^(https?:|about:blank)/ : /^(https?|about|blob|data):/
  if (allowed.test(url) || sameDocument || !event.cancelable || event.downloadRequest !== null) return
  event.preventDefault()
  send('refusedUrl', url)
}

/** The browser itself would handle this key, but a headless one does not. */
function leaveFullScreen(event: KeyboardEvent) {
  if (event.key !== 'Escape' || !event.isTrusted || !document.fullscreenElement) return
  event.preventDefault()
  event.stopImmediatePropagation()
  void document.exitFullscreen()
}

/** The browser itself would handle these keys, too. Its own menu has no other command that a page needs. */
function reload(event: KeyboardEvent) {
  const isReload = event.key === 'F5' || (event.code === 'KeyR' && (event.ctrlKey || event.metaKey))
  if (isReload && event.isTrusted && !event.defaultPrevented) location.reload()
}

function reportHead() {
  sendIfChanged('title', document.title)
  const links = document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')
  const icons = [...links].map(link => link.href).filter(Boolean)
  if (!icons.length && location.protocol.startsWith('http')) icons.push(`${location.origin}/favicon.ico`)
  sendIfChanged('icons', icons)
}

function watchHead() {
  reportHead()
  if (document.head)
    new MutationObserver(reportHead).observe(document.head, {
      childList: true,
      subtree: true,
      characterData: true,
      attributeFilter: ['href', 'rel'],
    })
}

document.adoptedStyleSheets.push(drawing)
globalThis.navigation?.addEventListener('navigate', refuseForeignScheme)
addEventListener('velmora-dialog-refused', ({ detail: { kind, text } }: CustomEventInit) =>
  send('refusedDialog', dialogToTell(report.refusedDialog, { kind, text: text.slice(0, longestDialogText) })),
)
const early = { capture: true, passive: true }
addEventListener('mousemove', event => sendIfChanged('cursor', cursorAt(event)), early)
// Another frame may have changed the cursor in the meantime.
addEventListener('mouseover', () => delete last.cursor, early)
addEventListener(
  'mousedown',
  e => e.isTrusted && send('press', { x: e.clientX, y: e.clientY, width: innerWidth, height: innerHeight }),
  early,
)
addEventListener('keydown', leaveFullScreen, true)
watchPickers(picker => send('picker', picker))
// The cookie store exists only on secure pages.
globalThis.cookieStore?.addEventListener('change', () => send('hasNewCookies', true))
if (window === top) {
  document.addEventListener('DOMContentLoaded', watchHead, { once: true })
  for (const type of ['focusin', 'focusout', 'input', 'scroll', 'resize'])
    addEventListener(type, fieldMayHaveMoved, early)
  document.addEventListener('selectionchange', fieldMayHaveMoved)
  addEventListener('keydown', reload)
  send('field', null)
}
