import type { RunningService } from '../../service'
import type { Desktop } from './desktop'

/** Starts the application, signs a new account in, and waits for the workspace of the brand in its database. */
export async function openWorkspace(desktop: Desktop, service: Pick<RunningService, 'url' | 'signUp'>) {
  const account = await service.signUp('owner')
  const environment = { VELMORA_SERVICE_URL: service.url, PATH: desktop.pathWithoutBrowser() }
  const application = await desktop.open(environment)
  const { page } = application
  await page.evaluate(({ accountId, access_token: token, refresh_token: refreshToken }) => {
    // The first-run tour would cover the page.
    localStorage.setItem('velmora_onboarding_completed', 'true')
    return electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken })
  }, account)
  await page.reload()
  await page.waitForSelector('[data-tab=insight]')
  return { ...application, accountId: account.accountId, openAgain: () => desktop.open(environment) }
}
