// A test application whose page calls the runtime through requests. Window events are printed one per line.
import { type AppWindow, createApplication, type WindowEvents } from '../../runtime'

const html = `<!doctype html><meta charset="utf-8"><title>试验</title>
<script>firstSaw = [typeof host, typeof runtimeHost]</script>
<a id="site" href="https://other.test/page">site</a>
<a id="blank" href="https://blank.test/" target="_blank">blank</a>
<a id="mail" href="mailto:someone@other.test">mail</a>
<div id="target" style="height: 300px">drop</div>`

const application = createApplication()
application.userDataPath = process.env.VELMORA_USER_DATA_DIR!
application.appendSwitch('remote-debugging-port', '0')

const tell = (event: string, value?: object) => console.log([event, ...Object.values(value ?? {})].join(' '))
let holdsClose = false

application.ipc.handle('echo', (_, value) => value)
application.ipc.handle('fail', () => {
  throw new Error('不行')
})
application.ipc.handle('hold', (_, value) => {
  holdsClose = value as boolean
})
application.ipc.handle(
  'window',
  ({ sender }, [method, ...args]: any) => void (sender as any)[method](...args),
)
application.ipc.handle('dialog', ({ sender }, [method, options]: any) =>
  (application.dialogs as any)[method](sender, options),
)

const told = ['closed', 'minimize', 'maximize', 'unmaximize', 'restore', 'newWindow', 'pageGone'] as const

async function open(): Promise<AppWindow> {
  const window = await application.windows.open({
    width: 900,
    height: 600,
    minWidth: 500,
    minHeight: 400,
    content: {
      kind: 'application',
      path: '/',
      serve: async path => (path === '/' ? { body: html, type: 'text/html' } : undefined),
      bridge: 'globalThis.host = runtimeHost',
    },
  })
  for (const event of told) window.on<keyof WindowEvents>(event, value => tell(event, value as object))
  window.on('willNavigate', event => {
    tell('willNavigate', { url: event.url })
    event.preventDefault()
  })
  window.on('close', event => {
    tell('close')
    if (holdsClose) event.preventDefault()
  })
  window.on('pageGone', () => window.on('didFinishLoad', () => tell('reloaded')))
  window.swallowKeys([{ key: 'q' }])
  return window
}

application.on('fileDropped', e => tell('fileDropped', e))
application.on('strayAddress', e => tell('strayAddress', e))
application.on('allWindowsClosed', () => application.quit())
application.on('activate', () => void open().then(() => tell('opened again')))
await application.whenReady({ width: 900, height: 600 })
await open()
