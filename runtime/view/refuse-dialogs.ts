// Runs in the page's own world in every frame, and refuses the dialogs that no engine setting turns off.

// Dismissing these through the protocol is not enough. When frames in two processes open one at the same time, the
// engine loses track of the second, which then stays open and blocks its frame.
const dismissed = { alert: undefined, confirm: false, prompt: null }
for (const [name, result] of Object.entries(dismissed))
  Reflect.set(window, name, new Proxy(Reflect.get(window, name), { apply: () => result }))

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
