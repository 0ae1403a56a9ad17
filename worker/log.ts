// The main process copies the worker's output into the day's log: standard output as info, standard error as error.
import { format } from 'node:util'

const writeTo =
  (method: 'log' | 'error', ...label: string[]) =>
  (...parts: unknown[]) =>
    console[method](format('', ...label, ...parts).trimStart())

const showsDebug = /^(debug|silly)$/i.test(process.env.LOG_LEVEL ?? '')

export const log = {
  debug: showsDebug ? writeTo('log', '[debug]') : (..._parts: unknown[]) => {},
  info: writeTo('log'),
  warn: writeTo('log', '[warn]'),
  error: writeTo('error'),
}
