// Logs and reports uncaught errors and keeps the process running. Only the shutdown ends the process.
import type { TrackingEvent } from '../../common/usage-events'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'
import { hasProxy, sanitizePath } from '../telemetry/event-context'

/** The interface through which errors of this process are reported. */
interface ErrorReports {
  track(name: TrackingEvent, properties?: Record<string, unknown>): unknown
  trackSslAnomalyIfAny(error: unknown): unknown
  savePendingEventsSync(): void
}

const SQLITE_MODULE = 'better-sqlite3'
const serviceOfPort: Record<number, string> = { 9222: 'cdp_debugger', 1420: 'page_dev_server' }

export function handleProcessErrors(reports: ErrorReports) {
  process.on('uncaughtException', thrown => {
    log.error('[Uncaught Exception]', thrown)
    report(reports, 'uncaughtException', () => {
      const error = asError(thrown)
      reports.trackSslAnomalyIfAny(error)
      reportPortCollision(reports, error)
      if (isNativeLoadFailure(error)) reportNativeLoadFailure(reports, error)
      reportUnhandled(reports, error, 'Error')
    })
  })
  process.on('unhandledRejection', reason => {
    log.error('[Unhandled Rejection]', reason)
    report(reports, 'unhandledRejection', () => {
      const error = asError(reason)
      reports.trackSslAnomalyIfAny(error)
      reportPortCollision(reports, error)
      reportUnhandled(reports, error, 'UnhandledRejection')
    })
  })
}

export function reportDatabaseFailure(reports: ErrorReports, failure: unknown) {
  report(reports, 'DatabaseInitError', () => {
    const error = asError(failure)
    if (isNativeLoadFailure(error)) reportNativeLoadFailure(reports, error)
    else reportUnhandled(reports, error, 'DatabaseInitError')
  })
}

/** Reports the error and saves the report immediately. It must not throw, because that would end the process. */
function report(reports: ErrorReports, occasion: string, describe: () => void) {
  try {
    describe()
    reports.savePendingEventsSync()
  } catch (error) {
    log.error(`[${occasion}] Failed to save pending events:`, error)
  }
}

/** Only reports certificate errors. The load has already failed, and no invalid certificate is ever accepted. */
export function reportCertificateErrors(application: Application, reports: ErrorReports) {
  application.on('certificateError', ({ url, error }) => {
    try {
      reports.track('sys_ssl_handshake_anomaly', {
        domain: new URL(url).hostname,
        system_proxy: hasProxy() ? 'http_proxy' : 'direct',
        ssl_error_code: error,
      })
    } catch (failure) {
      log.error('[SSL tele] Failed to track certificate error:', failure)
    }
  })
}

const asError = (thrown: unknown) => (thrown instanceof Error ? thrown : new Error(String(thrown)))
const codeOf = (error: Error) => (error as NodeJS.ErrnoException).code
const stackOf = (error: Error) => sanitizePath(error.stack ?? '')

/** Checks the message and not the stack, because the stack of every failed statement contains the module's name. */
const isNativeLoadFailure = (error: Error) =>
  codeOf(error) === 'ERR_DLOPEN_FAILED' || /better.sqlite3/.test(error.message)

function reportNativeLoadFailure(reports: ErrorReports, error: Error) {
  reports.track('sys_native_load_failure', {
    module_name: SQLITE_MODULE,
    error_code: codeOf(error) ?? 'ERR_DLOPEN_FAILED',
    error_stack: stackOf(error),
  })
}

function reportPortCollision(reports: ErrorReports, error: Error & { port?: number }) {
  if (codeOf(error) !== 'EADDRINUSE') return
  const port = error.port ?? 0
  trackPortCollision(reports, port, serviceOfPort[port] ?? 'unknown_service')
}

export function reportOccupiedDebuggingPort(reports: ErrorReports, port: number) {
  trackPortCollision(reports, port, 'cdp_debugger')
  reports.savePendingEventsSync()
}

const trackPortCollision = (reports: ErrorReports, port: number, service: string) =>
  reports.track('sys_port_bind_collision', {
    target_port: port,
    service_name: service,
    error_code: 'EADDRINUSE',
  })

function reportUnhandled(reports: ErrorReports, error: Error, name: string) {
  reports.track('sys_unhandled_exception', {
    source: 'main',
    error_name: error.name || name,
    error_message: error.message || String(error),
    error_stack: stackOf(error),
  })
}
