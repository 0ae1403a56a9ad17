import { release } from 'node:os'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'

export const hasProxy = (env = process.env) => Boolean(env.HTTP_PROXY || env.HTTPS_PROXY || env.ALL_PROXY)

/** What every event tells about device, session and system. */
export function describeContext(application: Application, deviceId: string, sessionId: string) {
  const version = application.version || '1.0.0'
  return {
    $os: process.platform,
    $os_version: release(),
    $browser: 'Chromium',
    $browser_version: /Chrom(?:e|ium)\/([\d.]+)/.exec(application.userAgent)?.[1] ?? '',
    $app_version: version,
    $env: 'production',
    client_id: deviceId,
    session_id: sessionId,
    os_platform: process.platform,
    os_version: release(),
    cpu_arch: process.arch,
    app_version: version,
    app_channel: 'production',
    has_proxy_env: hasProxy(),
    online_status: application.isOnline(),
  }
}

/** Takes the name of the user's home folder out of a text. */
export const sanitizePath = (text: string) =>
  text.replace(/\/Users\/[^/\n]+/gi, '[USER_HOME]').replace(/C:\\Users\\[^\\\n]+/gi, '[USER_HOME]')

/** The record as JSON text, with the names of home folders taken out of every text in it. */
export function toSanitizedJson(properties: Record<string, unknown>): string {
  try {
    return JSON.stringify(properties, (_, value) => (typeof value === 'string' ? sanitizePath(value) : value))
  } catch (error) {
    log.error('[TrackingManager] Failed to sanitize properties:', error)
    return '{}'
  }
}
