// Runs in the page's own world in every frame, and refuses the dialogs that no engine setting turns off.

// Dismissing these through the protocol is not enough. When frames in two processes open one at the same time, the
// engine loses track of the second, which then stays open and blocks its frame.
const dismissed = { alert: undefined, confirm: false, prompt: null }
const dispatch = window.dispatchEvent.bind(window)
for (const [kind, result] of Object.entries(dismissed)) {
  const apply = (_original: unknown, _window: unknown, [text = '']: unknown[]) => {
    // The page's companion script reports it to the user.
    dispatch(new CustomEvent('velmora-dialog-refused', { detail: { kind, text: String(text) } }))
    return result
  }
  Reflect.set(window, kind, new Proxy(Reflect.get(window, kind), { apply }))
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

export {}
