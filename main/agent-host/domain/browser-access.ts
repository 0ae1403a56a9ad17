// The rules for when an agent's call may use the embedded page. A scheduled run waits for a user who holds the
// page, because nobody would repeat its call; a chat is refused at once.
import { AppError } from '../../../common/app-error'
import { waitForHandBack, waitWhileOpening } from '../../browser/browser-readiness'
import type { DomainContext } from './handlers'

/** Resolves when the call may begin, and throws when it may not. */
export type AccessRule = (context: DomainContext) => Promise<void>

async function respectUser({ browserHost, triggerSource, signal }: DomainContext, refusal: string) {
  if (triggerSource === 'cron_job') return waitForHandBack(browserHost, signal)
  if (browserHost.getState() === 'user_control') throw new AppError('validation', refusal)
}

export const requireOpenPage: AccessRule = async context => {
  await waitWhileOpening(context.browserHost, context.signal)
  await respectUser(context, '用户正在接管浏览器，请等待用户交还控制权后再操作')
  if (context.browserHost.getState() === 'idle')
    throw new AppError('validation', '浏览器未打开，请先使用 browser_navigate 打开网页')
}

export const allowNavigation: AccessRule = context => respectUser(context, '用户正在接管浏览器，无法导航')

export const allowScreenshot: AccessRule = async ({ browserHost, triggerSource, signal }) => {
  if (triggerSource === 'cron_job') await waitForHandBack(browserHost, signal)
}
