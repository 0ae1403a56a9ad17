// Blocks user input while automation works in the page. Injecting the overlay twice is harmless.
import { BANNER_ID, FOCUS_EVENTS, KEY_EVENTS, OVERLAY_ID } from './_overlay'

const TOP = '2147483647'
const blockedPointerEvents =
  'click mousedown mouseup dblclick contextmenu wheel touchstart touchmove touchend dragenter dragover drop'.split(
    ' ',
  )

function block(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}

if (!document.getElementById(OVERLAY_ID)) document.body.append(createOverlay())
showBanner(globalThis.__velmora_brandName)

if (!globalThis.__velmora_keyblocker) {
  globalThis.__velmora_keyblocker = event => {
    if (!isRefresh(event) && !isField(event.target)) block(event)
  }
  for (const type of KEY_EVENTS) document.addEventListener(type, globalThis.__velmora_keyblocker, true)
}

if (!globalThis.__velmora_focusblocker) {
  // Hide the event from the page. The field keeps the focus, because automation types into it.
  globalThis.__velmora_focusblocker = event => {
    if (isField(event.target) || isElement(event.target, 'BUTTON', 'A')) block(event)
  }
  for (const type of FOCUS_EVENTS) document.addEventListener(type, globalThis.__velmora_focusblocker, true)
}

function createOverlay() {
  const overlay = document.createElement('div')
  overlay.id = OVERLAY_ID
  Object.assign(overlay.style, {
    position: 'fixed',
    top: '0',
    left: '0',
    width: '100%',
    height: '100%',
    zIndex: TOP,
    pointerEvents: 'auto',
    cursor: 'not-allowed',
    background: 'rgba(0, 0, 0, 0.05)',
    clipPath: exceptAt(globalThis.__velmora_pointer),
  })
  for (const type of blockedPointerEvents)
    overlay.addEventListener(type, block, { capture: true, passive: false })
  return overlay
}

/**
 * Leaves two pixels free around the pointer, so that a menu that opens under it stays open. The pointer must not lie on
 * the edge of the hole, which belongs to the overlay.
 */
function exceptAt({ x, y } = { x: 0, y: 0 }) {
  return `path(evenodd, "M 0 0 H 99999 V 99999 H 0 Z M ${x - 1} ${y - 1} h 2 v 2 h -2 Z")`
}

function showBanner(brand: unknown) {
  const known = document.getElementById(BANNER_ID)
  if (typeof brand !== 'string' || !brand) return known?.remove()
  const banner = known ?? createBanner()
  banner.textContent = `${brand} 正在操作`
  // Append the banner last, or a newly created overlay would cover it.
  document.body.append(banner)
}

function createBanner() {
  const banner = document.createElement('div')
  banner.id = BANNER_ID
  Object.assign(banner.style, {
    position: 'fixed',
    top: '0',
    left: '0',
    width: '100%',
    boxSizing: 'border-box',
    zIndex: TOP,
    padding: '6px 12px',
    background: 'rgba(0, 0, 0, 0.65)',
    color: '#fff',
    font: 'bold 14px/20px system-ui, sans-serif',
    textAlign: 'center',
    pointerEvents: 'none',
    userSelect: 'none',
  })
  return banner
}

const isRefresh = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  key === 'F5' || (key.toLowerCase() === 'r' && (ctrlKey || metaKey))

const isField = (target: EventTarget | null) =>
  isElement(target, 'INPUT', 'TEXTAREA', 'SELECT') ||
  (target instanceof HTMLElement && target.isContentEditable)

const isElement = (target: EventTarget | null, ...tags: string[]) =>
  target instanceof Element && tags.includes(target.tagName)
