import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { insertBrand, openTestDatabase } from '../../main/db/testing'
import { PAGE_ORIGIN } from '../../runtime/types'
import { startService } from '../../service'
import { writeServiceSettings } from '../../service/testing'
import { startScriptedModel } from '../../service/testing-model'
import type { Desktop } from './desktop'
import { openWorkspace } from './open-workspace'

export const CONVERSATION = '[data-slot=conversation]'
export const EDITOR = '[data-tour=composer] [role=textbox]'
export const STOP_BUTTON = '[aria-label=停止生成]'

/** Types a message and presses Enter. */
export async function say(page: Page, text: string) {
  await page.waitForSelector(STOP_BUTTON, { hidden: true })
  await page.focus(EDITOR)
  await page.keyboard.sendCharacter(text)
  await page.keyboard.press('Enter')
}

/** Starts the application on a brand with the given knowledge files, whose agent uses a scripted model. */
export async function openConversation(
  desktop: Desktop,
  knowledgeFiles: string[],
  script?: Parameters<typeof startScriptedModel>[0],
) {
  const brandId = crypto.randomUUID()
  for (const file of knowledgeFiles) {
    const path = join(desktop.userDataDir, '.materials/brands', brandId, 'knowledge', file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, '内容')
  }
  mkdirSync(desktop.userDataDir, { recursive: true })
  const db = openTestDatabase()
  insertBrand(db, brandId, '净泉')
  await db.backup(join(desktop.userDataDir, 'velmora.db'))

  const model = await startScriptedModel(script, { withoutTools: '标题', seesImages: true })
  const serviceFolder = join(desktop.folder, 'service')
  const service = await startService({ dataFolder: serviceFolder, pageOrigins: [PAGE_ORIGIN] })
  const setModel = (isSet: boolean) =>
    writeServiceSettings(serviceFolder, isSet ? { ...model.settings, YUANBAO_KEY: 'key' } : {})
  setModel(true)
  const application = await openWorkspace(desktop, service)
  const { page } = application
  await page.waitForSelector(EDITOR)

  return {
    ...application,
    brandId,
    serviceUrl: service.url,
    model,
    setModel,
    say: (text: string) => say(page, text),
    /**
     * Stops the service and the model. The application ends with its desktop. Throws if a provider would have refused a
     * request, because the service may have repeated it without what was refused.
     */
    async stop() {
      await Promise.all([service.stop(), model.stop()])
      const refusals = model.requests.flatMap(({ refusal }) => refusal ?? [])
      if (refusals.length) throw new Error(`The model refused requests: ${refusals.join('; ')}`)
    },
  }
}
