// A test program that searches on the practice platform with the real page and service, in a window with only a web
// view. Tests call its methods through the window's page.
import { join } from 'node:path'
import { setActiveAccountId } from '../../main/accounts/active-account'
import { TokenStore } from '../../main/accounts/token-store'
import { log } from '../../main/base/log'
import { BrowserHost } from '../../main/browser/browser-host'
import { HtmlConverter } from '../../main/browser/html-converter'
import { PageScripts } from '../../main/browser/page-scripts'
import { AppDatabase } from '../../main/db/app-database'
import { BrandRepo } from '../../main/db/brand-repo'
import { GeoQuestionsRepo } from '../../main/db/geo-questions-repo'
import { runInEnvelope } from '../../main/ipc/ipc-envelope'
import { createSearches } from '../../main/search/searches'
import { startService } from '../../service'
import { openPage } from '../support/open-page'

const html = `<!doctype html><meta charset="utf-8"><title>提问</title>
<style>body { margin: 0 } web-view { width: 1000px; height: 700px }</style><web-view></web-view>
<script>
  takeoverReason = new Promise(resolve => host.on('takeover', resolve))
  const view = document.querySelector('web-view')
  view.addEventListener('dom-ready', () => host.invoke('host', ['registerWebview', view.viewId]))
</script>`

const userDataDir = process.env.VELMORA_USER_DATA_DIR!
const builtProgram = process.env.BUILT_PROGRAM!
const track = () => {}

const service = await startService({ dataFolder: join(userDataDir, 'service'), practicePieceMs: 10 })
process.env.VELMORA_SERVICE_URL = service.url
const { accountId, access_token } = await service.signUp('lin', 'lamp on the desk')
new TokenStore(userDataDir, accountId).setAccessToken(access_token)
setActiveAccountId(userDataDir, accountId)

const database = new AppDatabase({ userDataDir: () => userDataDir, scriptDir: builtProgram, track, log })
await database.initialize()
const db = database.getInstance()

const { application, window } = await openPage(html)
const browserHost = new BrowserHost({
  mainWindow: window,
  webViews: application.webViews,
  scripts: new PageScripts(join(builtProgram, 'browser-scripts')),
  converter: new HtmlConverter(join(builtProgram, 'html-thread.js')),
  track,
  onTakeoverRequest: reason => window.send('takeover', reason),
})

const { platformSearch, questionSearch, workflowSync } = createSearches({
  broadcast() {},
  db,
  userDataDir,
  isServiceLocal: true,
  clientVersion: application.version,
  track,
  getBrowserHost: () => browserHost,
  scheduledRuns: { getOccupancy: () => null, claimPage: async () => {} },
  linkCitations: async () => {},
})
await workflowSync.syncAll()
const timing = { throttleDelayMs: () => 10 }

const handle = (channel: string, handler: (...args: any[]) => unknown) =>
  application.ipc.handle(channel, (_, args: any) => runInEnvelope(channel, () => handler(...args)))
handle('host', (method, ...args) => (browserHost as any)[method](...args))
handle('search', request => platformSearch.search(request))
handle('ask everything', (brandId, questions: string[]) => {
  new BrandRepo(db).create({ name: brandId, enabled_platforms: ['practice'] }, { id: brandId })
  new GeoQuestionsRepo(db).syncQuestions(
    brandId,
    questions.map(question_content => ({ question_content })),
  )
  return questionSearch.search({ brandId }, undefined, timing)
})
handle('select', sql => db.prepare(sql).all())
application.on('allWindowsClosed', () => application.quit())
