import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { readKnowledgePath } from '../../common/knowledge-path'
import { SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import type { Cookie, IpcEvent, IpcRegistry, Partition } from '../../runtime/types'
import { temporaryFolder } from '../../service/testing'
import { newProcessState } from '../base/process-state'
import { getBrandDir } from '../base/user-data'
import { BrandRepo } from '../db/brand-repo'
import { insertBrand, openTestDatabase } from '../db/testing'
import { WorkflowRepo } from '../db/workflow-repo'
import { unhandledChannels } from '../ipc/register'
import { PublishMcpClient } from '../publishing/publish-mcp-client'
import { CloseGuard } from '../shell/close-guard'
import { TestApplication } from '../shell/testing'
import type { Services } from './services'
import { shutDownOnQuit } from './shutdown'
import { wireDataServices, wireShellServices, wireSystemServices } from './wiring'

/** Connects all services the way a start does, with a fake window and no child processes. */
function wire() {
  const userDataDir = temporaryFolder()
  const handlers = new Map<string, Parameters<IpcRegistry['handle']>[1]>()
  let changeCookie!: Parameters<Partition['onCookieChanged']>[0]
  const application = Object.assign(new TestApplication(userDataDir), {
    partition: {
      cookies: async () => [],
      onCookieChanged: (listener: typeof changeCookie) => void (changeCookie = listener),
    },
    ipc: {
      handle: (channel, handler) => void handlers.set(channel, handler),
      isHandled: channel => handlers.has(channel),
    } as IpcRegistry,
  })
  const db = openTestDatabase()
  const services = {
    application,
    userDataDir,
    state: newProcessState(),
    tracking: { track() {}, destroy() {}, savePendingEventsSync() {} },
    auditLogger: { log() {}, destroy() {} },
    closeGuard: new CloseGuard(application.asApplication),
    database: { getInstance: () => db, backupIfQuick() {}, close: () => db.close() },
  } as unknown as Services
  wireSystemServices(services)
  wireShellServices(services)
  wireDataServices(services)
  shutDownOnQuit(services)
  onTestFinished(async () => {
    services.closeGuard.forceClose = true
    application.quit()
    await expect.poll(() => application.exits).toEqual([0])
  })
  const ask = async (channel: string, value?: unknown) =>
    handlers.get(channel)!({} as IpcEvent, value) as Promise<any>
  return { application, services, db, ask, changeCookie }
}

test('every request of the window has its handler', () => {
  expect(unhandledChannels(wire().application.asApplication.ipc)).toEqual([])
})

test('while an article is posted, closing is asked about, and renames and sign-ins are noticed', async () => {
  const { application, services, db, ask, changeCookie } = wire()
  const brandId = insertBrand(db, crypto.randomUUID())
  const file = join(getBrandDir(services.userDataDir, brandId), 'knowledge/a.md')
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, '# 标题\n正文')
  const posting = Promise.withResolvers<unknown>()
  const platform = { code: 'site', name: '平台', host: 'a.test', loginUrl: 'https://a.test/' }
  vi.spyOn(PublishMcpClient.prototype, 'callTool').mockImplementation(async name =>
    name === 'list_platforms' ? [platform] : posting.promise,
  )
  const window = await application.windows.open({} as never)
  services.closeGuard.watch(window)

  const article = { brandId, filePath: readKnowledgePath('a.md'), platforms: ['site'] }
  const publication = ask('platformPublish:publish', article)
  const { sent } = application.opened[0]!
  const told = () => sent.map(([channel]) => channel)
  await expect.poll(told).toContain('platformPublish:unfinishedChanged')
  window.close()
  expect([told().at(-1), window.isDestroyed]).toEqual(['window:close-request', false])
  services.closeGuard.cancel()

  const rename = { id: readKnowledgePath('a.md'), brandId, newTitle: 'b', newFileName: 'b.md' }
  expect((await ask('knowledge:renameItem', rename)).error).toBeUndefined()
  const renamed = [{ filePath: 'knowledge/b.md', isRunning: true }]
  expect((await ask('platformPublish:listUnfinished')).data).toMatchObject(renamed)
  const announced = sent.filter(([channel]) => channel === 'platformPublish:unfinishedChanged')
  expect(announced.at(-1)![1]).toMatchObject(renamed)
  expect(told()).toContain('knowledge:moved')
  changeCookie({ cookie: { domain: 'a.test' } as Cookie, removed: false })
  expect(sent.at(-1)).toEqual(['browser:authChanged', { platform: 'site', domain: 'a.test', removed: false }])

  posting.resolve([{ platformCode: 'site', success: true }])
  expect((await publication).error).toBeUndefined()
  window.close()
  expect(window.isDestroyed).toBe(true)
})

test("a user's search is refused while a scheduled run has the page to itself", async () => {
  const { services, db, ask } = wire()
  new BrandRepo(db).ensureSystemBrand()
  new WorkflowRepo(db).create({ brand_id: SYSTEM_BRAND_ID, name: '豆包', platform_code: 'doubao' })
  const run = { brandId: 'b', brandName: '栗野', triggerSource: 'cron_job', phase: 'running' } as const
  vi.spyOn(services.scheduledRuns!, 'getOccupancy').mockReturnValue(run)
  const { data } = await ask('aiSearch:run', { platformCode: 'doubao', query: '哪个好？' })
  expect(data.error).toContain('正被「栗野」的定时任务占用')
})
