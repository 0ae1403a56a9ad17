import type { Off } from '../../runtime/types'
import { log } from '../base/log'

const FIRST_CHECK_MS = 5_000
const DEFAULT_INTERVAL_MINUTES = 5
const LONGEST_INTERVAL_MINUTES = 7 * 24 * 60

/** Checks whether published articles are online, shortly after start-up and then at a fixed interval. */
export function startPublishStatusTimer(checker: { checkAll(): Promise<unknown> }): Off {
  const check = (name: string) => {
    checker.checkAll().catch(error => log.error(`[PublishStatusCheck] ${name}检查失败`, error))
  }
  const first = setTimeout(check, FIRST_CHECK_MS, '初始')
  const minutes = intervalMinutes()
  const repeated = minutes > 0 ? setInterval(check, minutes * 60_000, '定时') : undefined
  log.info(
    repeated
      ? `[velmora] PublishStatusCheck timer started (interval: ${minutes}min)`
      : '[velmora] PublishStatusCheck timer disabled (interval=0)',
  )
  return () => {
    clearTimeout(first)
    clearInterval(repeated)
    log.info('[velmora] PublishStatusCheck timer stopped')
  }
}

/** A non-numeric value counts as unset. The interval is capped, because timers cannot exceed a few weeks. */
function intervalMinutes() {
  const minutes = Number.parseInt(process.env.PUBLISH_STATUS_CHECK_INTERVAL_MINUTES ?? '', 10)
  return Number.isNaN(minutes) ? DEFAULT_INTERVAL_MINUTES : Math.min(minutes, LONGEST_INTERVAL_MINUTES)
}
