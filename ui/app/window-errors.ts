import { tracker } from '../usage/tracker'

/** Logs and reports uncaught errors. The page keeps running. */
export function captureWindowErrors() {
  window.addEventListener('error', ({ message, filename, lineno, colno, error }) => {
    console.error('[Renderer window error]', message, `at ${filename}:${lineno}:${colno}`, error ?? '')
    report(error, message || String(error), 'Error')
  })
  window.addEventListener('unhandledrejection', ({ reason }) => {
    const error = reason instanceof Error ? reason : new Error(String(reason))
    console.error(
      '[Renderer unhandledrejection]',
      reason instanceof Error ? `${reason.message}\n${reason.stack ?? ''}` : String(reason),
    )
    report(error, error.message || String(reason), 'UnhandledRejection')
  })
}

const report = (error: Partial<Error> | undefined, message: string, namelessAs: string) =>
  tracker.track('sys_unhandled_exception', {
    source: 'renderer',
    error_name: error?.name || namelessAs,
    error_message: message,
    error_stack: error?.stack ?? '',
  })
