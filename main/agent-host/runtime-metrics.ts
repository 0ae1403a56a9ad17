import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import type { RuntimeMetric } from '../../common/agent/messages'
import { log } from '../base/log'
import { getMetricsDir } from '../base/user-data'

/** An installed application appends to one file per UTC day; a development run only logs. */
export function recordMetric(metric: RuntimeMetric, userDataDir: string, isPackaged: boolean) {
  if (!LLM_CONFIG.METRICS_ENABLED) return
  if (!isPackaged) return log.info('[RuntimeMetrics]', JSON.stringify(metric))
  try {
    const folder = getMetricsDir(userDataDir)
    const ts = new Date().toISOString()
    mkdirSync(folder, { recursive: true })
    const line = `${JSON.stringify({ ts, ...metric })}\n`
    appendFileSync(join(folder, `runtime-metrics-${ts.slice(0, 10)}.jsonl`), line)
  } catch (error) {
    log.error('[RuntimeMetrics] Failed to write JSONL:', error)
  }
}
