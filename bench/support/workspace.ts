import { mkdirSync } from 'node:fs'
import type { Desktop } from '../../e2e/support/desktop'
import { EDITOR } from '../../e2e/support/open-conversation'
import { openWorkspace } from '../../e2e/support/open-workspace'
import { getDatabasePath, getLocalServiceDir } from '../../main/base/user-data'
import { deleteDatabase } from '../../main/db/integrity'
import { insertBrand, openTestDatabase } from '../../main/db/testing'
import { startService } from '../../service'
import { writeServiceSettings } from '../../service/testing'
import { type Script, startScriptedModel } from '../../service/testing-model'

/**
 * Leaves the desktop's data as a returning user has it: signed in to the application's own local service, with one
 * brand. Returns the scripted model that the service uses.
 */
export async function prepareWorkspace(desktop: Desktop, script?: Script) {
  const file = getDatabasePath(desktop.userDataDir)
  mkdirSync(desktop.userDataDir, { recursive: true })
  await deleteDatabase(file)
  const db = openTestDatabase()
  insertBrand(db, crypto.randomUUID(), '净泉')
  await db.backup(file)

  const model = await startScriptedModel(script, { withoutTools: '标题' })
  const dataFolder = getLocalServiceDir(desktop.userDataDir)
  const service = await startService({ dataFolder })
  const account = await service.signUp('owner')
  await service.stop()
  writeServiceSettings(dataFolder, model.settings)

  // Without an address, the application starts its own service.
  const { page, process, exited } = await openWorkspace(desktop, { url: '', signUp: async () => account })
  await page.waitForSelector(EDITOR)
  process.kill()
  await exited
  return model
}
