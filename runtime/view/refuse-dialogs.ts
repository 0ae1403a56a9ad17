// Runs in the page's own world in every frame, and refuses the dialogs that no engine setting turns off.
import { dialogToTell } from './messages'

// Dismissing these through the protocol is not enough. When frames in two processes open one at the same time, the
// engine loses track of the second, which then stays open and blocks its frame.
const dismissed = { alert: undefined, confirm: false, prompt: null }
const dispatch = window.dispatchEvent.bind(window)
const afterScript = window.queueMicrotask.bind(window)

// The first dialog of a document does open, because the engine reports it even if the page leaves at once. The runtime
// dismisses it.
let mayOpen = sharesProcessWithTop()
let refused: { kind: string; text: string } | undefined

for (const [kind, result] of Object.entries(dismissed)) {
  const apply = (open: (...texts: unknown[]) => unknown, _window: unknown, texts: unknown[]) => {
    if (mayOpen) {
      mayOpen = false
      return open(...texts)
    }
    // An endless script must not call the companion's listener, because the engine could often not end it then.
    if (!refused) afterScript(report)
    const [text = ''] = texts
    refused = dialogToTell(refused, { kind, text: String(text) })
    return result
  }
  Reflect.set(window, kind, new Proxy(Reflect.get(window, kind), { apply }))
}

/** The page's companion script tells the user. */
function report() {
  dispatch(new CustomEvent('velmora-dialog-refused', { detail: refused }))
  refused = undefined
}

/** Within one process, no two dialogs can be open at the same time. */
function sharesProcessWithTop() {
  try {
    return !!top?.document
  } catch {
    return false
  }
}

// Passkey requests fail as if the user had cancelled, so that the site offers its other ways to sign in.
const kindsWithDialog = ['publicKey', 'identity', 'digital']

// The interface exists only on secure pages.
const credentials: any = globalThis.CredentialsContainer?.prototype
for (const method of credentials ? ['get', 'create'] : [])
  credentials[method] = new Proxy(credentials[method], {
    apply: (original, container, [options]) =>
      kindsWithDialog.some(kind => options?.[kind])
        ? Promise.reject(new DOMException('The request is not allowed.', 'NotAllowedError'))
        : original.call(container, options),
  })
