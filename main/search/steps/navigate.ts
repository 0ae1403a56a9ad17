import { AppError } from '../../../common/app-error'
import type { AnomalyKind } from '../../../common/schemas/workflows'
import { log } from '../../base/log'
import type { RunState, StepHandler } from '../workflows/run-state'
import type { StepBrowser } from '../workflows/step-attempt'
import { throwIfAnomalous } from './step-checks'

const QUIET_NETWORK_MS = 5000
const LOGIN_DIALOG_MS = 1500
/** Lower confidence is not trusted: the page may still be loading or may resemble another site. */
export const SUFFICIENT_CONFIDENCE = 0.5

/** Opens the URL. If the platform requires a login and the user is signed out, asks the user to sign in. */
export const navigate: StepHandler = async ({ params }, state, browser) => {
  await browser.ensureOpen(params.url)
  const { url, title } = browser.getStatus()
  if (state.workflow.requireLogin) await requireLogin(state, browser)
  return { url, title }
}

async function requireLogin(state: RunState, browser: StepBrowser) {
  await browser.agentWait('networkidle', undefined, QUIET_NETWORK_MS).catch(() => {})
  const { isLoggedIn, confidence, ...signs } = await browser.getLoginState()
  if (isLoggedIn && confidence >= SUFFICIENT_CONFIDENCE) return
  log.warn(
    `[navigate] ${isLoggedIn ? 'Perhaps signed in' : 'Not signed in'}, confidence ${confidence}`,
    signs,
  )

  await openLoginDialog(browser)
  const wasHandedBack = await browser.requestLogin('登录态过期，请重新登录（已自动打开登录窗口）')
  if (wasHandedBack && (await browser.getLoginState()).isLoggedIn) return
  await throwIfAnomalous(browser, state)
  // Counts as an anomaly, so that a batch does not ask the user again for each of its questions.
  throw new AppError('validation', '用户未完成登录', { anomaly: 'login_page' satisfies AnomalyKind })
}

async function openLoginDialog(browser: StepBrowser) {
  try {
    if (await browser.runScript('open-login')) await browser.delay(LOGIN_DIALOG_MS)
    else log.warn('[navigate] The page has no login button')
  } catch (error) {
    log.warn('[navigate] The login dialog did not open:', error)
  }
}
