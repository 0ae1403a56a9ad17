import { Cron } from 'croner'

/** Returns whether the text is a five-field cron expression: minute, hour, day of month, month, day of week. */
export function isCronExpression(text: string) {
  // The library would also accept shortcuts such as "@daily".
  if (text.trim().split(/\s+/).length !== 5) return false
  try {
    new Cron(text, { mode: '5-part', paused: true })
    return true
  } catch {
    return false
  }
}
