// Disables the browser's own shortcuts, context menu and new-tab links, so that our pages behave like an application.

const editingKeys = new Set([
  ...'abcivxyz+-=0',
  ...['Backspace', 'Delete', 'Insert', 'Enter', 'Home', 'End', ' ', 'Control', 'Shift', 'Alt', 'Meta'],
  ...['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'],
])
const editingKeysWithShift = new Set([...editingKeys, '_', ')'])
for (const key of ['a', 'b', 'c', 'i', 'Delete']) editingKeysWithShift.delete(key)
/** On macOS these shortcuts (quit, hide, minimise, close and so on) belong to the system. */
const macKeys = new Set([...'qhmw`,'])

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'shiftKey' | 'altKey' | 'metaKey'>

/** Returns true if the key would trigger a browser command, such as a new tab, the developer tools or printing. */
export function isBrowserShortcut(event: Key, isMac: boolean): boolean {
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key
  if (/^F\d+$/.test(key)) return !(key === 'F10' && event.shiftKey)
  if (key === 'Escape') return event.shiftKey
  if (/^(Browser|Launch)/.test(key)) return true
  const command = isMac ? event.metaKey : event.ctrlKey
  if (isMac && command && macKeys.has(key)) return false
  // AltGr and the Mac's Option key type characters, so they are left alone.
  if (event.altKey) return command ? isMac : !isMac && /^([a-z]|Arrow.*|Home)$/.test(key)
  if (isMac && event.ctrlKey) return key === 'Tab'
  return command && !(event.shiftKey ? editingKeysWithShift : editingKeys).has(key)
}

/** Prevents the browser's default action. To the page, the event still looks as if nobody had prevented it. */
function keepFromEngine(event: Event) {
  event.preventDefault()
  let isPrevented = false
  Object.defineProperties(event, {
    defaultPrevented: { get: () => isPrevented },
    preventDefault: {
      value: () => {
        isPrevented = true
      },
    },
  })
}

const linkOf = (event: Event) =>
  event.composedPath().find((node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement)

/** Registers a listener that runs after all of the page's own. */
function listenLast<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (e: WindowEventMap[Type]) => void,
) {
  const toTheEnd = () => {
    removeEventListener(type, listener)
    addEventListener(type, listener)
  }
  addEventListener(type, toTheEnd, true)
}

export function takeBrowserDefaultsAway(openWindow: (url: string) => void) {
  const isMac = navigator.platform.startsWith('Mac')
  addEventListener('keydown', event => isBrowserShortcut(event, isMac) && keepFromEngine(event), true)
  addEventListener('contextmenu', keepFromEngine, true)

  // A link with a pressed modifier or the middle button would open a browser tab.
  const openLink = (event: MouseEvent) => {
    const link = linkOf(event)
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (!link?.href || !wantsWindow || event.defaultPrevented) return
    event.preventDefault()
    openWindow(link.href)
  }
  listenLast('click', openLink)
  listenLast('auxclick', openLink)

  // A dropped file or link that the page does not handle would replace the page.
  const refuse = (event: DragEvent) => {
    const isForPage = event.defaultPrevented || !event.dataTransfer?.types.some(isLeaving)
    if (isForPage) return
    event.preventDefault()
    event.dataTransfer!.dropEffect = 'none'
  }
  listenLast('dragover', refuse)
  listenLast('drop', refuse)
}

const isLeaving = (type: string) => type === 'Files' || type === 'text/uri-list'
