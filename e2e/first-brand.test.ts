import { readdirSync, readFileSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestService } from '../service/testing'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()

test('a brand created in the window reopens after a restart, even without the file that records the last brand', async () => {
  const service = await startTestService({ pageOrigins: [PAGE_ORIGIN] })
  const account = await service.signUp('owner')
  const env = { VELMORA_SERVICE_URL: service.url }

  const first = await desktop.open(env)
  await first.page.evaluate(
    ({ accountId, access_token: token, refresh_token: refreshToken }) =>
      electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken }),
    account,
  )
  await first.page.reload()
  await first.page.waitForSelector('[role=dialog]')
  await first.page.keyboard.type('栗野露营')
  const logo = await first.page.$('[role=dialog] input[type=file]')
  await (logo as ElementHandle<HTMLInputElement>).uploadFile('ui/kit/platform-logos/kimi.png')
  await first.page.waitForSelector('[role=dialog] img[src^=data]')
  await first.page.keyboard.press('Enter')
  await first.page.waitForSelector('h1 img')
  const address = await first.page.evaluate(() => location.hash)
  const folder = join(desktop.userDataDir, '.materials/brands', address.split('/')[2])
  expect(readdirSync(folder).sort()).toEqual(['knowledge', 'logo.png'])

  const workspaceFile = join(desktop.userDataDir, 'accounts', account.accountId, 'workspace-store.json')
  await expect.poll(() => readFileSync(workspaceFile, 'utf8')).toContain(address.split('/')[2])
  first.process.kill('SIGTERM')
  expect(await first.exited).toBe(0)
  truncateSync(workspaceFile, 30)

  const second = await desktop.open(env)
  await second.page.waitForSelector('h1 img')
  expect(await second.page.evaluate(() => location.hash)).toBe(address)
  second.process.kill('SIGTERM')
  await second.exited
})
