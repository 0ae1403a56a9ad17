import { setTimeout as delay } from 'node:timers/promises'
import type { Session } from '../engine/protocol'
import type { Off } from '../types'

const pauseMs = 3000
const patienceMs = 5000
const partingMs = 1000

const ask = (session: Session) =>
  // A refusal is a sign of life too: the page is just being replaced.
  session.send('Runtime.evaluate', { expression: '0' }).then(
    () => {},
    () => {},
  )

/**
 * Asks a page again and again for a sign of life; reports when it stays silent and when it speaks again. The engine
 * passes no question on while it waits for a server's answer: that silence is not the page's.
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

/** A script that never ends would keep the page from leaving, and can't be ended once the page is on its way. */
export async function endHungScript(session: Session) {
  const isHung = await Promise.race([ask(session), delay(partingMs, true, { ref: false })])
  if (isHung) session.send('Runtime.terminateExecution').catch(() => {})
}
