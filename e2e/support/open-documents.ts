import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { PAGE_ORIGIN } from '../../runtime/types'
import { type ServiceOptions, startService } from '../../service'
import type { Desktop } from './desktop'

/** Starts the application with a new brand, and returns ways to write and open the brand's files. */
export async function openDocuments(
  desktop: Desktop,
  env: Record<string, string> = {},
  serviceOptions: Partial<ServiceOptions> = {},
) {
  const service = await startService({
    dataFolder: join(desktop.folder, 'service'),
    pageOrigins: [PAGE_ORIGIN],
    ...serviceOptions,
  })
  const account = await service.signUp('owner')
  const { page, process, exited } = await desktop.open({ VELMORA_SERVICE_URL: service.url, ...env })
  const brandId = await page.evaluate(
    async ({ accountId, access_token: token, refresh_token: refreshToken }) => {
      localStorage.setItem('velmora_onboarding_completed', 'true')
      await electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken })
      return (await electronAPI.brands.create({ name: '净泉' })).data!.id
    },
    account,
  )
  await page.reload()
  await page.waitForSelector('[data-tour=composer]')

  // The store is not exposed, so it is found among the exports of the scripts that the page has loaded.
  const store = await page.evaluateHandle<
    [],
    () => { getState(): Record<string, (value: unknown) => boolean> }
  >(`(async () => {
    for (const { name } of performance.getEntriesByType('resource').filter(({ name }) => /\\/assets\\/.*\\.js$/.test(name)))
      for (const value of Object.values(await import(name))) if (value?.getState?.()?.navigateToPath) return value
  })()`)

  const pathOf = (name: string) =>
    join(desktop.userDataDir, '.materials/brands', brandId, 'knowledge/materials', name)
  return {
    page,
    process,
    exited,
    service,
    brandId,
    pathOf,
    stop: () => service.stop(),
    read: (name: string) => readFileSync(pathOf(name), 'utf8'),
    write(name: string, content: string | Buffer) {
      mkdirSync(dirname(pathOf(name)), { recursive: true })
      writeFileSync(pathOf(name), content)
    },
    /** Follows a link to a file of the materials folder, as a click in the chat does. */
    open: (link: string) =>
      store.evaluate((store, link) => store.getState().navigateToPath(link), `knowledge/materials/${link}`),
    openLocal: (path: string) =>
      store.evaluate(
        (store, path) => store.getState().setViewingLocalFilePath(path),
        `/brands/${brandId}/${path}`,
      ),
    /** Pretends that automation asks the user to take over the browser, or that it has control again. */
    setBrowserState: (state: 'awaiting_takeover' | 'locked') =>
      store.evaluate((store, state) => {
        store.getState().setBrowserTakeoverDialogDismissed(false)
        store.getState().setBrowserState(state)
      }, state),
  }
}

/** Chooses files in the import dialog through a stand-in for the system's picker. Needs `pathWithoutBrowser()`. */
export async function chooseFiles(desktop: Desktop, page: Page, paths: string[]) {
  const picker = `#!/bin/sh\ncat <<'END'\n${paths.join('\n')}\nEND`
  writeFileSync(join(desktop.folder, 'tools/zenity'), picker, { mode: 0o755 })
  await page.locator('::-p-text(选择多个文件)').click()
  await page.waitForSelector('[data-status=pending]')
}

/** A red square in JPEG 2000, the format of many scans. */
const SCAN = Buffer.from(
  'AAAADGpQICANCocKAAAAFGZ0eXBqcDIgAAAAAGpwMiAAAAAtanAyaAAAABZpaGRyAAAAIAAAACAAAwcHAAAAAAAPY29scgEAAAAAABAAAACvanAyY/9P/1EALwAAAAAAIAAAACAAAAAAAAAAAAAAACAAAAAgAAAAAAAAAAAAAwcBAQcBAQcBAf9SAAwAAAABAQUEBAAB/1wAE0BASEhQSEhQSEhQSEhQSEhQ/2QAJQABQ3JlYXRlZCBieSBPcGVuSlBFRyB2ZXJzaW9uIDIuNS4w/5AACgAAAAAAKAAB/5PPtAgGv4DfgBABw4CAgICAgICAgICAgICAgP/Z',
  'base64',
).toString('hex')

/** A PDF whose one page is a picture. It has no cross-reference table, which readers rebuild. */
export const scannedPdf = `%PDF-1.5
1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
2 0 obj << /Type /Pages /Count 1 /Kids [3 0 R] >> endobj
3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Contents 4 0 R /Resources << /XObject << /I 5 0 R >> >> >> endobj
4 0 obj << /Length 22 >> stream
99 0 0 99 0 0 cm /I Do
endstream endobj
5 0 obj << /Subtype /Image /Width 32 /Height 32 /BitsPerComponent 8 /ColorSpace /DeviceRGB
  /Filter [/ASCIIHexDecode /JPXDecode] /Length ${SCAN.length + 1} >> stream
${SCAN}>
endstream endobj
trailer << /Root 1 0 R >>
%%EOF`
