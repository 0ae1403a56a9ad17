// The main process copies the worker's output into the day's log: standard output as info, standard error as error.
import { format } from 'node:util'

const writeTo =
  (stream: NodeJS.WriteStream, ...label: string[]) =>
  (...parts: unknown[]) =>
    void stream.write(`${format('', ...label, ...parts).trimStart()}\n`)

const showsDebug = /^(debug|silly)$/i.test(process.env.LOG_LEVEL ?? '')

export const log = {
  debug: showsDebug ? writeTo(process.stdout, '[debug]') : (..._parts: unknown[]) => {},
  info: writeTo(process.stdout),
  warn: writeTo(process.stdout, '[warn]'),
  error: writeTo(process.stderr),
}
