// A page of ours is an application, not a browser tab: the engine's own shortcuts, menu and links do nothing here.

const editingKeys = new Set([
  ...'abcivxyz+-=0',
  ...['Backspace', 'Delete', 'Insert', 'Enter', 'Home', 'End', ' ', 'Control', 'Shift', 'Alt', 'Meta'],
  ...['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'],
])
const editingKeysWithShift = new Set([...editingKeys, '_', ')'])
for (const key of ['a', 'b', 'c', 'i', 'Delete']) editingKeysWithShift.delete(key)
/** macOS: quit, hide, minimise, close and the other windows belong to the system. */
const macKeys = new Set([...'qhmw`,'])

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'shiftKey' | 'altKey' | 'metaKey'>

/** Would the engine take the key for a command of its own (a new tab, the developer tools, printing)? */
export function isBrowserShortcut(event: Key, isMac: boolean): boolean {
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key
  if (/^F\d+$/.test(key)) return !(key === 'F10' && event.shiftKey)
  if (key === 'Escape') return event.shiftKey
  if (/^(Browser|Launch)/.test(key)) return true
  const command = isMac ? event.metaKey : event.ctrlKey
  if (isMac && command && macKeys.has(key)) return false
  // AltGr and the Mac's Option type characters.
  if (event.altKey) return command ? isMac : !isMac && /^([a-z]|Arrow.*|Home)$/.test(key)
  if (isMac && event.ctrlKey) return key === 'Tab'
  return command && !(event.shiftKey ? editingKeysWithShift : editingKeys).has(key)
}

/** Takes the engine's part off an event; the page still gets it and sees whether its own code prevented it. */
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

/** Listens after everybody else: what the page itself does with the event comes first. */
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

  // A file or link that nobody in the page takes would replace the page.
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
