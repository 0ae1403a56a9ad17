import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join, parse } from 'node:path'
import { inspect } from 'node:util'
import log from 'electron-log/node'
import { MS_PER_DAY } from '../../common/business-day'
import { APP_NAME } from '../../common/settings'
import { getLogsDir } from './user-data'

/** The daily log. Texts begin with the component in square brackets. */
export { log }

const levels = ['error', 'warn', 'info', 'verbose', 'debug', 'silly'] as const
export type LogLevel = (typeof levels)[number]
export const isLogLevel = (value: unknown): value is LogLevel => levels.includes(value as LogLevel)

const FILE_LIMIT_BYTES = 10 * 1024 * 1024
/** At most three bytes each: a line that would fill a good part of the file is cut. */
const LINE_LIMIT_CHARACTERS = 256 * 1024

const { file, console: terminal } = log.transports

// Left to itself, the package looks for a name around the folder that the process was started in.
file.setAppName(APP_NAME)
// Nothing is written to a file before the user-data folder is known.
file.level = false
file.transforms = [({ message }) => formatLine(message)]
terminal.transforms = [({ message }) => [formatLine(message)]]
// A terminal that has gone would turn each line into an error, which would be logged in its turn.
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

/** Deletes the log files that were last written more than so many days ago. */
export function cleanOldLogs(dir: string, days = 30) {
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

/** A logger whose lines begin with the scope and the tags, each in square brackets. */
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

/** A full file keeps its day and gets a number; the next line starts the day's file anew. */
function setAside(path: string) {
  const { dir, name } = parse(path)
  let number = 1
  while (existsSync(join(dir, `${name}.${number}.log`))) number++
  renameSync(path, join(dir, `${name}.${number}.log`))
}
