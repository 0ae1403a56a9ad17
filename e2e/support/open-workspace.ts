import type { Page } from 'puppeteer-core'
import type { RunningService } from '../../service'
import type { Desktop } from './desktop'

/** Starts the application, signs a new account in, and waits for the workspace of the brand in its database. */
export async function openWorkspace(desktop: Desktop, service: Pick<RunningService, 'url' | 'signUp'>) {
  const account = await service.signUp('owner')
  const environment = { VELMORA_SERVICE_URL: service.url, PATH: desktop.pathWithoutBrowser() }
  const application = await desktop.open(environment)
  const { page } = application
  await page.evaluate(
    ({ accountId, access_token: token, refresh_token: refreshToken }) =>
      electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken }),
    account,
  )
  await skipTour(page)
  await page.waitForSelector('[data-tab=insight]')
  return {
    ...application,
    accountId: account.accountId,
    async openAgain() {
      const again = await desktop.open(environment)
      // The engine writes local storage late, so a killed application shows the tour again.
      await skipTour(again.page)
      return again
    },
  }
}

/** The first-run tour would cover the page. */
async function skipTour(page: Page) {
  await page.evaluate(() => localStorage.setItem('velmora_onboarding_completed', 'true'))
  await page.reload()
}
