import type { BrowserHost } from '../../main/browser/browser-host'

/** Returns a proxy that calls a test program's browser host through its page. */
export const remoteBrowserHost = (ask: (channel: string, value: unknown) => Promise<any>) =>
  new Proxy({} as BrowserHost, {
    get:
      (_, method) =>
      async (...args: unknown[]) => {
        const { data, error } = await ask('host', [method, ...args])
        if (error) throw Object.assign(new Error(error.message), error)
        return data
      },
  })
