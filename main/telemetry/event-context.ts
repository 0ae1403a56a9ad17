import { release } from 'node:os'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'

export const hasProxy = (env = process.env) => Boolean(env.HTTP_PROXY || env.HTTPS_PROXY || env.ALL_PROXY)

/** Returns the device, session and system properties that every event carries. */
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

/** Removes the name of the user's home folder from a text. */
export const sanitizePath = (text: string) =>
  text.replace(/\/Users\/[^/\n]+/gi, '[USER_HOME]').replace(/C:\\Users\\[^\\\n]+/gi, '[USER_HOME]')

/** Serializes the record as JSON, with home folder names removed from all its strings. */
export function toSanitizedJson(properties: Record<string, unknown>): string {
  try {
    return JSON.stringify(properties, (_, value) => (typeof value === 'string' ? sanitizePath(value) : value))
  } catch (error) {
    log.error('[TrackingManager] Failed to sanitize properties:', error)
    return '{}'
  }
}
