import { constants, copyFile, open, rm } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { Worker } from 'node:worker_threads'

/** The engine keeps these beside the database; a log left behind is replayed over whatever takes its place. */
export const sideFiles = (file: string) => [`${file}-wal`, `${file}-shm`]

/** The file itself is damaged. After a lock, a read error or a full disk it may be as good as ever. */
export const isDamage = (error: unknown) => /^SQLITE_(CORRUPT|NOTADB)/.test(errorCode(error) ?? '')

export const errorCode = (error: unknown) => {
  const code = (error as { code?: unknown } | null)?.code
  return typeof code === 'string' ? code : undefined
}

/**
 * What the engine's check finds first in a file; nothing when the database is sound. A large one takes seconds, so
 * the check has a thread of its own and the process stays awake.
 */
export async function findProblem(file: string): Promise<string | undefined> {
  const engine = createRequire(import.meta.url).resolve('better-sqlite3')
  const thread = new Worker(`(${checkInThread})(require)`, { eval: true, workerData: { engine, file } })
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

/** Runs from its own text, so it can use nothing that stands outside of it. */
function checkInThread(require: NodeJS.Require) {
  const { parentPort, workerData } = require('node:worker_threads')
  const Database = require(workerData.engine)
  let outcome: CheckOutcome
  try {
    const db = new Database(workerData.file, { fileMustExist: true })
    try {
      // The check looks every row up in every index: with room for their pages it takes two thirds of the time.
      db.pragma('cache_size = -131072')
      outcome = { result: String(db.pragma('integrity_check(1)', { simple: true })) }
    } finally {
      db.close()
    }
  } catch (error: any) {
    outcome = { code: error.code, message: error.message }
  }
  parentPort.postMessage(outcome)
}

/**
 * Copies a database file and checks the copy, which then is safe on the disk. A copy with a problem is deleted and
 * the problem is the result.
 */
export async function copyChecked(from: string, to: string): Promise<string | undefined> {
  await deleteDatabase(to)
  let problem: string | undefined
  try {
    await copyFile(from, to, constants.COPYFILE_FICLONE)
    const copy = await open(to, 'r+')
    const now = new Date()
    await copy.utimes(now, now) // a cloned file can keep the time of its original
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

export async function deleteDatabase(file: string) {
  for (const path of [file, ...sideFiles(file)]) await rm(path, { force: true })
}
