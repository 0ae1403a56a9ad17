import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join, parse } from 'node:path'
import { inspect } from 'node:util'
import log from 'electron-log/node'
import { MS_PER_DAY } from '../../common/business-day'
import { APP_NAME } from '../../common/settings'
import { getLogsDir } from './user-data'

/** The daily log. Each message begins with the component's name in square brackets. */
export { log }

const levels = ['error', 'warn', 'info', 'verbose', 'debug', 'silly'] as const
type LogLevel = (typeof levels)[number]
export const isLogLevel = (value: unknown): value is LogLevel => levels.includes(value as LogLevel)

const FILE_LIMIT_BYTES = 10 * 1024 * 1024
/** Longer lines are truncated so that one line cannot fill much of the file. A character takes up to three bytes. */
const LINE_LIMIT_CHARACTERS = 256 * 1024

const { file, console: terminal } = log.transports

// By default the logging package looks for the application's name near the working directory.
file.setAppName(APP_NAME)
// Nothing is written to a file before the user-data folder is known.
file.level = false
file.transforms = [({ message }) => formatLine(message)]
terminal.transforms = [({ message }) => [formatLine(message)]]
// Writing to a closed terminal raises an error, and logging that error would raise the next one.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => (terminal.level = false))

export function initializeLogger(userDataDir: string) {
  const dir = getLogsDir(userDataDir)
  file.resolvePathFn = (_, message) => join(dir, `${localDate(message?.date ?? new Date())}.log`)
  file.archiveLogFn = full => setAside(full.path)
  cleanOldLogs(dir)

  const chosen = process.env.LOG_LEVEL?.toLowerCase()
  file.level = isLogLevel(chosen) ? chosen : 'info'
  terminal.level = isLogLevel(chosen) ? chosen : 'debug'
  file.maxSize = FILE_LIMIT_BYTES - 3 * LINE_LIMIT_CHARACTERS
  log.errorHandler.startCatching({ showDialog: false })
  Object.assign(console, log.functions)
  log.info('[Logger] Writing to', file.getFile().path)
}

/** Deletes the log files that were last written more than `days` days ago. */
function cleanOldLogs(dir: string, days = 30) {
  if (!existsSync(dir)) return
  const threshold = Date.now() - days * MS_PER_DAY
  try {
    for (const name of readdirSync(dir)) {
      const path = join(dir, name)
      if (name.endsWith('.log') && statSync(path).mtimeMs < threshold) rmSync(path)
    }
  } catch (error) {
    console.error('[Logger] Failed to clean old log files:', error)
  }
}

/** Creates a logger that prefixes each line with the scope and the tags in square brackets. */
export function createScopedLogger(scope: string, ...tags: string[]) {
  const prefix = [scope, ...tags.filter(Boolean)].map(name => `[${name}]`).join('')
  return Object.fromEntries(
    levels.map(level => [level, (...parts: unknown[]) => log[level](prefix, ...parts)]),
  ) as Record<LogLevel, (...parts: unknown[]) => void>
}

interface Line {
  date?: Date
  level: string
  data: unknown[]
}

function formatLine({ date = new Date(), level, data }: Line) {
  const time = `${localDate(date)} ${date.toTimeString().slice(0, 8)}.${pad(date.getMilliseconds(), 3)}`
  const text = data.map(part => (typeof part === 'string' ? part : inspect(part, { depth: 5 }))).join(' ')
  return `[${time}] [${level}] ${text}`.slice(0, LINE_LIMIT_CHARACTERS)
}

const pad = (value: number, width: number) => String(value).padStart(width, '0')

const localDate = (date: Date) =>
  `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1, 2)}-${pad(date.getDate(), 2)}`

/** Renames a full log file by adding a number. The next line starts a new file for the same day. */
function setAside(path: string) {
  const { dir, name } = parse(path)
  let number = 1
  while (existsSync(join(dir, `${name}.${number}.log`))) number++
  renameSync(path, join(dir, `${name}.${number}.log`))
}
