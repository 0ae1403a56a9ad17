import { execFile } from 'node:child_process'
import { open, rm } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { Worker } from 'node:worker_threads'
import { isDamage, sideFiles } from '../../common/database-files'

/** The quick check reads every page, too, but does not look up every row in every index. */
type Check = 'integrity_check' | 'quick_check'

/**
 * Returns the first problem that SQLite's check finds, or undefined if there is none. The check runs in a worker
 * thread, because it takes seconds on a large database.
 */
export async function findProblem(
  file: string,
  check: Check = 'integrity_check',
): Promise<string | undefined> {
  const engine = createRequire(import.meta.url).resolve('better-sqlite3')
  const thread = new Worker(`(${checkInThread})(require)`, {
    eval: true,
    workerData: { engine, file, check },
  })
  const { result, code, message } = await new Promise<CheckOutcome>((resolve, reject) => {
    thread.once('message', resolve).once('error', reject)
  })
  if (result !== undefined) return result === 'ok' ? undefined : result
  throw Object.assign(new Error(message), { code })
}

interface CheckOutcome {
  result?: string
  code?: string
  message?: string
}

/** This function is run from its source text, so it cannot use anything from the surrounding scope. */
function checkInThread(require: NodeJS.Require) {
  const { parentPort, workerData } = require('node:worker_threads')
  const Database = require(workerData.engine)
  let outcome: CheckOutcome
  try {
    const db = new Database(workerData.file, { fileMustExist: true })
    try {
      // A larger page cache cuts the time of the full check by a third.
      db.pragma('cache_size = -131072')
      outcome = { result: String(db.pragma(`${workerData.check}(1)`, { simple: true })) }
    } finally {
      db.close()
    }
  } catch (error: any) {
    outcome = { code: error.code, message: error.message }
  }
  parentPort.postMessage(outcome)
}

/**
 * Copies a database file, checks the copy and flushes it to disk. If the check finds a problem, deletes the copy and
 * returns the problem.
 */
export async function copyChecked(from: string, to: string): Promise<string | undefined> {
  await deleteDatabase(to)
  let problem: string | undefined
  try {
    await copyInChildProcess(from, to)
    const copy = await open(to, 'r+')
    const now = new Date()
    await copy.utimes(now, now) // A cloned file can keep the timestamp of its original.
    await copy.sync()
    await copy.close()
    problem = await findProblem(to)
  } catch (error) {
    if (!isDamage(error)) {
      await deleteDatabase(to)
      throw error
    }
    problem = (error as Error).message
  }
  if (problem) await deleteDatabase(to)
  return problem
}

const COPY_SCRIPT = `fs.promises
  .copyFile(process.argv[1], process.argv[2], fs.constants.COPYFILE_FICLONE)
  .catch(error => { console.error(error.message); process.exitCode = 1 })`

/**
 * A process that closes a file loses all its locks on it, including SQLite's. Any other program that then opened the
 * database would take itself for the only user and delete the WAL, so this process must not do the copying.
 */
const copyInChildProcess = (from: string, to: string) =>
  new Promise<void>((resolve, reject) => {
    execFile(process.execPath, ['-e', COPY_SCRIPT, from, to], { windowsHide: true }, (error, _, stderr) =>
      error ? reject(new Error(stderr.trim() || error.message)) : resolve(),
    )
  })

export async function deleteDatabase(file: string) {
  for (const path of [file, ...sideFiles(file)]) await rm(path, { force: true })
}
