import { createApplication } from '../../runtime'

/**
 * Starts the runtime for a test program, with one window that shows this HTML. The page reaches the runtime as
 * `host`.
 */
export async function openPage(html: string) {
  const application = createApplication()
  application.userDataPath = process.env.VELMORA_USER_DATA_DIR!
  application.appendSwitch('remote-debugging-port', '0')
  await application.whenReady()
  const window = await application.windows.open({
    width: 1020,
    height: 760,
    content: {
      kind: 'application',
      path: '/index.html',
      serve: async path => (path === '/index.html' ? { body: html, type: 'text/html' } : undefined),
      bridge: 'globalThis.host = runtimeHost',
    },
  })
  return { application, window }
}
