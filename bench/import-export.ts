import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { IpcResult } from '../common/ipc/request'
import { Desktop } from '../e2e/support/desktop'
import { PAGE_ORIGIN } from '../runtime/types'
import { startService } from '../service'
import { chineseText } from './support/knowledge'
import { report } from './support/report'

/** Measures in the running application, from the window's request to its reply. */
export default async function importAndExport() {
  const desktop = new Desktop()
  await desktop.start()
  const service = await startService({
    dataFolder: join(desktop.folder, 'service'),
    pageOrigins: [PAGE_ORIGIN],
  })
  const html = Array.from({ length: 1000 }, (_, i) => `<h2>${i}</h2><p>${chineseText(330)}</p>`).join('')
  const site = createServer((_, response) =>
    response.setHeader('Content-Type', 'text/html; charset=utf-8').end(html),
  )
  await once(site.listen(0, '127.0.0.1'), 'listening')
  // A save dialog that replies at once.
  const tools = join(desktop.folder, 'tools')
  mkdirSync(tools)
  writeFileSync(join(tools, 'zenity'), '#!/bin/sh\necho "$HOME/export"', { mode: 0o755 })

  async function measure(name: string, request: () => Promise<IpcResult>) {
    const start = performance.now()
    const { error } = await request()
    report(name, `${error?.message ?? `${((performance.now() - start) / 1000).toFixed(1)} s`}`)
  }

  try {
    const { page } = await desktop.open({
      VELMORA_SERVICE_URL: service.url,
      PATH: `${tools}:${process.env.PATH}`,
    })
    const brandId = await page.evaluate(
      async ({ accountId, access_token: token, refresh_token: refreshToken }) => {
        await electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken })
        return (await electronAPI.brands.create({ name: '净泉' })).data!.id
      },
      await service.signUp('owner'),
    )
    await page.reload()
    await page.waitForSelector('web-view')

    const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
    await measure('A web page of 1 MB', () =>
      page.evaluate(input => electronAPI.knowledge.importUrl(input), { brandId, url }),
    )
    const markdown = chineseText(1_000_000).replaceAll('\n', '\n\n')
    for (const format of ['pdf', 'docx'] as const)
      await measure(`A text of 1,000,000 characters as ${format}`, () =>
        page.evaluate(input => electronAPI.dialogs.exportDocument(input), {
          brandId,
          fileName: 'a',
          format,
          markdown,
        }),
      )
  } finally {
    site.close().closeAllConnections()
    await service.stop()
    await desktop.stop()
  }
}
