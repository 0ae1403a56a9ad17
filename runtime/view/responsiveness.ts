import type { Session } from '../engine/protocol'
import type { Off } from '../types'

const pauseMs = 3000
const patienceMs = 5000

/** Asks a page again and again for a sign of life; reports when it stays silent and when it speaks again. */
export function watchResponsiveness(session: Session, onChange: (isResponsive: boolean) => void): Off {
  let timer: NodeJS.Timeout | undefined
  let isStopped = false
  const ask = () => {
    let isSilent = false
    timer = setTimeout(() => {
      isSilent = true
      onChange(false)
    }, patienceMs).unref()
    const answered = () => {
      if (isStopped) return
      clearTimeout(timer)
      if (isSilent) onChange(true)
      timer = setTimeout(ask, pauseMs).unref()
    }
    // A refusal is a sign of life too: the page is just being replaced.
    session.send('Runtime.evaluate', { expression: '0' }).then(answered, answered)
  }
  timer = setTimeout(ask, pauseMs).unref()
  return () => {
    isStopped = true
    clearTimeout(timer)
  }
}
