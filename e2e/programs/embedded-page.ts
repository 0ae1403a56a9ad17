// A test program that runs the browser host in a window with only a web view. Tests call its methods through the page
// and can fetch the events that it has emitted.
import { join } from 'node:path'
import { BrowserHost } from '../../main/browser/browser-host'
import { HtmlConverter } from '../../main/browser/html-converter'
import { PageScripts } from '../../main/browser/page-scripts'
import { runInEnvelope } from '../../main/ipc/ipc-envelope'
import { openPage } from '../support/open-page'

const html = `<!doctype html><meta charset="utf-8"><title>试验</title>
<style>body { margin: 0 } web-view { width: 1000px; height: 700px }</style>
<script>
  function mount() {
    const view = document.createElement('web-view')
    view.addEventListener('dom-ready', () => host.invoke('host', ['registerWebview', view.viewId]))
    document.body.replaceChildren(view)
  }
  crashes = 0
  host.on('browser:webviewCrashed', () => {
    crashes++
    mount()
  })
  addEventListener('DOMContentLoaded', mount)
</script><body>`

const { application, window } = await openPage(html)

const told: unknown[] = []
const builtProgram = process.env.BUILT_PROGRAM!
const host: any = new BrowserHost({
  mainWindow: window,
  webViews: application.webViews,
  scripts: new PageScripts(join(builtProgram, 'browser-scripts')),
  converter: new HtmlConverter(join(builtProgram, 'html-thread.js')),
  track: (name, properties) => told.push(['track', name, properties]),
  onStatusChanged: status => told.push(['status', status]),
  confirmLeave: async () => {
    told.push(['leave?'])
    return false
  },
  onTakeoverRequest: reason => told.push(['takeover', reason]),
})

application.ipc.handle('host', (_, [method, ...args]: any) =>
  runInEnvelope(method, () => host[method](...args)),
)
/** Evaluates an expression in the page, whoever controls it. */
application.ipc.handle('look', async (_, [id, expression]: any) => {
  const page = application.webViews.get(id)!.debugger
  const isOurs = !page.isAttached
  await page.attach()
  const { result } = await page.send('Runtime.evaluate', {
    expression,
    returnByValue: true,
    awaitPromise: true,
  })
  if (isOurs) await page.detach()
  return result.value
})
/** Returns the events emitted since the last call. */
application.ipc.handle('told', () => told.splice(0))
application.ipc.handle('window', ({ sender }, method) => void (sender as any)[method as string]())
application.on('allWindowsClosed', () => application.quit())
