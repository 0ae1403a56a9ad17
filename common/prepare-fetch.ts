// Prepares `fetch` for this process. Import this first in each process that sends requests.
// A named import of `setGlobalProxyFromEnv` would end the process in Node.js 24.0 to 24.13, which lack the function.
import http from 'node:http'
import { setFlagsFromString } from 'node:v8'

// After some ten requests the JavaScript engine would compile the HTTP parser of `fetch` a second time, with all
// optimisations. That takes 0.2 s of processor time and 23 MB, of which Linux keeps 7 MB. Requests are not measurably
// faster afterwards.
setFlagsFromString('--no-wasm-tier-up')
setFlagsFromString('--no-wasm-dynamic-tiering')

/** The application's own processes talk to each other directly. */
const OWN_ADDRESSES = 'localhost,.localhost,127.0.0.1,::1,[::1]'

/** Sends requests through the proxy that the environment names, as the browser does. Returns a function that undoes it. */
export function useProxyOf(env: NodeJS.ProcessEnv): () => void {
  const named = (name: string) => env[name] || env[name.toUpperCase()] || undefined
  /** Other programs also take an address without "http://". */
  const proxyNamed = (name: string) => {
    const address = named(name)
    return address?.includes('://') === false ? `http://${address}` : address
  }
  const http_proxy = proxyNamed('http_proxy') ?? proxyNamed('all_proxy')
  const https_proxy = proxyNamed('https_proxy') ?? proxyNamed('all_proxy')
  if ((!http_proxy && !https_proxy) || named('no_proxy') === '*') return () => {}
  const no_proxy = [named('no_proxy'), OWN_ADDRESSES].filter(Boolean).join()
  return http.setGlobalProxyFromEnv({ http_proxy, https_proxy, no_proxy })
}

try {
  useProxyOf(process.env)
} catch (error) {
  console.warn('The proxy in the environment variables cannot be used:', error)
}
