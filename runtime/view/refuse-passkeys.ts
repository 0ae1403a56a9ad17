// Runs in the page's own world in every frame. No engine setting turns off the dialogs of these requests, so they fail
// as if the user had cancelled, and the site offers its other ways to sign in.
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
