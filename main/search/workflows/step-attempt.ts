import { AppError } from '../../../common/app-error'
import type { BrowserState } from '../../../common/browser-status'
import { untilAborted } from '../../../common/until-aborted'
import { requestLogin } from '../login-request'
import type { SearchBrowser } from '../search-browser'
import { TimeLimit } from '../time-limit'

/** The embedded page as seen by one attempt of a step. Every call throws once the attempt has ended. */
export type StepBrowser = Omit<SearchBrowser, 'requestTakeover'> & AttemptMethods

interface AttemptMethods {
  requestTakeover(reason: string): ReturnType<SearchBrowser['requestTakeover']>
  /** Asks the user to sign in and returns whether the page was handed back. Time limits are paused meanwhile. */
  requestLogin(reason: string): Promise<boolean>
  /** Grants the attempt its whole time again. */
  restartTimeLimit(): void
}

interface AttemptOptions {
  browser: SearchBrowser
  /** Aborts the run. */
  signal: AbortSignal
  limitMs: number | undefined
  timeoutError: () => AppError
  /** The time limit of the whole run. */
  runLimit?: TimeLimit
}

export const takenOver = () => new AppError('validation', '用户正在接管浏览器，工作流执行中止')
const closed = () => new AppError('aborted', '浏览器已关闭')

/** Runs a step on the page until it finishes, times out or loses control of the page. */
export async function attemptStep<T>(
  work: (browser: StepBrowser) => T | Promise<T>,
  { browser, signal, limitMs, timeoutError, runLimit }: AttemptOptions,
): Promise<T> {
  const ending = new AbortController()
  const end = (reason: AppError) => ending.abort(reason)
  const ended = AbortSignal.any([signal, ending.signal])
  const limit = limitMs === undefined ? undefined : new TimeLimit(limitMs, () => end(timeoutError()))

  let isUserAsked = false
  let wasOpen = browser.getState() !== 'idle'
  const onState = (state: BrowserState) => {
    if (state === 'user_control' && !isUserAsked) end(takenOver())
    if (state === 'idle' && wasOpen) end(closed())
    wasOpen ||= state !== 'idle'
  }
  const askUser = async <R>(ask: () => Promise<R>) => {
    isUserAsked = true
    try {
      return await ask()
    } finally {
      isUserAsked = false
    }
  }

  const stepBrowser = failingAfter<AttemptMethods>(ended, browser, {
    requestTakeover: reason => askUser(() => browser.requestTakeover(reason, { signal: ended })),
    requestLogin: async reason => {
      const limits = [limit, runLimit]
      for (const each of limits) each?.pause()
      try {
        return await askUser(() => requestLogin(browser, reason, ended))
      } finally {
        for (const each of limits) each?.resume()
      }
    },
    restartTimeLimit: () => limit?.restart(),
  })

  browser.on('stateChanged', onState)
  try {
    return await untilAborted(Promise.resolve(work(stepBrowser)), ended)
  } finally {
    browser.off('stateChanged', onState)
    limit?.stop()
    end(new AppError('aborted', '步骤已结束'))
  }
}

/** Wraps the browser, overriding some methods. Calls throw once the signal has aborted. */
export function failingAfter<Own extends object = object>(
  signal: AbortSignal,
  browser: SearchBrowser,
  own = {} as Own,
) {
  return new Proxy(browser, {
    get(target, name) {
      const method = Reflect.get(own, name) ?? Reflect.get(target, name)
      if (typeof method !== 'function') return method
      return (...args: unknown[]) => {
        // Removing a listener is always allowed.
        if (name !== 'off') signal.throwIfAborted()
        return method.apply(target, args)
      }
    },
  }) as object as Omit<SearchBrowser, keyof Own> & Own
}
