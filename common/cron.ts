import { Cron } from 'croner'

/** Whether a text is a cron expression of five fields: minute, hour, day of month, month, day of week. */
export function isCronExpression(text: string) {
  // The library also takes nicknames such as "@daily".
  if (text.trim().split(/\s+/).length !== 5) return false
  try {
    new Cron(text, { mode: '5-part', paused: true })
    return true
  } catch {
    return false
  }
}
