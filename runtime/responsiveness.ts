import { setTimeout as delay } from 'node:timers/promises'
import type { Session } from './engine/protocol'
import type { Off } from './types'

const pauseMs = 3000
const patienceMs = 5000
const partingMs = 1000
/** Much longer than any work of our own pages. */
const endlessMs = 25_000
/** Longer than the pause after which our pages save a document. */
const savingMs = 3000

const ask = (session: Session) =>
  // An error reply also shows that the page is alive; it is just navigating.
  session.send('Runtime.evaluate', { expression: '0' }).then(
    () => {},
    () => {},
  )

/**
 * Pings a page regularly and reports when it stops and resumes replying. Time spent waiting for a server does not
 * count, because the engine holds back commands then.
 */
export function watchResponsiveness(
  session: Session,
  isAwaitingServer: () => boolean,
  onChange: (isResponsive: boolean) => void,
): Off {
  let timer: NodeJS.Timeout | undefined
  let isStopped = false
  const look = async () => {
    let isSilent = false
    timer = setInterval(() => {
      if (isSilent || isAwaitingServer()) return
      isSilent = true
      onChange(false)
    }, patienceMs).unref()
    await ask(session)
    if (isStopped) return
    clearInterval(timer)
    if (isSilent) onChange(true)
    timer = setTimeout(look, pauseMs).unref()
  }
  timer = setTimeout(look, pauseMs).unref()
  return () => {
    isStopped = true
    clearTimeout(timer)
  }
}

/** An endless script would block a navigation, and it cannot be terminated once the navigation has begun. */
export async function endHungScript(session: Session) {
  const isHung = await Promise.race([ask(session), delay(partingMs, true, { ref: false })])
  if (isHung) session.send('Runtime.terminateExecution').catch(() => {})
}

/**
 * Ends the endless script, lets the page store what the user has typed, and ends its process, so that the window loads
 * it again. A plain reload would wait for the page, which may hang again at once.
 */
async function endPage(session: Session) {
  session.post('Runtime.terminateExecution')
  await delay(savingMs, undefined, { ref: false })
  // Our pages store unsaved text when they hear these.
  const expression = `for (const type of ['beforeunload', 'pagehide']) dispatchEvent(new Event(type))`
  const hasHeard = session.send('Runtime.evaluate', { expression }).catch(() => {})
  await Promise.race([hasHeard, delay(partingMs, undefined, { ref: false })])
  session.post('Page.crash')
}

/**
 * Ends a page that has not replied for long. The engine asks the page before it closes its window, so an endless script
 * would disable even the close button.
 */
export function endWhenHung(session: Session, isLoading: () => boolean): Off {
  let timer: NodeJS.Timeout | undefined
  const stopWatching = watchResponsiveness(session, isLoading, isResponsive => {
    clearTimeout(timer)
    if (!isResponsive) timer = setTimeout(endPage, endlessMs, session).unref()
  })
  return () => {
    clearTimeout(timer)
    stopWatching()
  }
}
