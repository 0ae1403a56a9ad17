import { spawn } from 'node:child_process'
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const FAILURE_VARIABLE = 'VELMORA_REPLACEMENT_FAILED'

/** The previous run was to be replaced by another folder, which was not possible. */
export const hasReplacementFailed = FAILURE_VARIABLE in process.env
delete process.env[FAILURE_VARIABLE]

/** The original environment. Start-up adds variables that the next start must not inherit. */
const environment = { ...process.env }

/**
 * Restarts the application after this process has exited. If `replacement` is given, that folder replaces `appPath`
 * first; if this fails, the old version starts and learns it from `hasReplacementFailed`.
 */
export function relaunchAfterExit(appPath: string, replacement?: string) {
  const copy = replacement && process.platform === 'win32' ? copyNode() : undefined
  // Drops deep links, which have been handled already.
  const args = [...process.execArgv, ...process.argv.slice(1).filter(arg => !/^\w+:\/\//.test(arg))]
  const order: RelaunchOrder = {
    pid: process.pid,
    appPath,
    replacement,
    failureVariable: FAILURE_VARIABLE,
    copyFolder: copy?.folder,
    program: process.execPath,
    args,
    cwd: process.cwd(),
  }
  const waitingProgram = copy?.program ?? process.execPath
  const waiter = spawn(waitingProgram, ['-e', `(${waitAndStart})(${JSON.stringify(order)})`], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    env: environment,
    cwd: tmpdir(),
  })
  waiter.unref()
}

/**
 * Windows cannot move a folder that contains a running program, so a copy of Node.js outside it does that. Each restart
 * makes its own copy, because an earlier one may still be running.
 */
function copyNode() {
  let folder: string | undefined
  try {
    folder = mkdtempSync(join(tmpdir(), 'velmora-relaunch-'))
    const program = join(folder, 'node.exe')
    copyFileSync(process.execPath, program)
    return { folder, program }
  } catch {
    // Without the copy the old version starts, which is better than none.
    if (folder) rmSync(folder, { recursive: true, force: true })
  }
}

interface RelaunchOrder {
  pid: number
  appPath: string
  replacement?: string
  failureVariable: string
  /** The folder of the Node.js that carries out this order, if it has to be deleted afterwards. */
  copyFolder?: string
  program: string
  args: string[]
  cwd: string
}

/** Runs from its source text in a separate process, so it must not refer to anything outside itself. */
function waitAndStart(order: RelaunchOrder) {
  const { pid, appPath, replacement, failureVariable, copyFolder, program, args, cwd } = order
  const { existsSync, readdirSync, renameSync, rmSync } = process.getBuiltinModule('node:fs')
  const { spawn } = process.getBuiltinModule('node:child_process')
  const patienceMs = 5000
  const until = async (isDone: () => boolean) => {
    for (const start = Date.now(); Date.now() - start < patienceMs; ) {
      if (isDone()) return true
      await new Promise(done => setTimeout(done, 50))
    }
    return false
  }
  const isGone = () => {
    try {
      process.kill(pid, 0)
      return false
    } catch {
      return true
    }
  }
  // Windows releases a process's files only a moment after it exits.
  const move = (from: string, to: string) =>
    until(() => {
      try {
        renameSync(from, to)
        return true
      } catch {
        return false
      }
    })

  /**
   * Deletes the old version, but keeps what the user has put into its folder, such as exported documents. What another
   * program holds open stays until the next update, because the application must start in any case.
   */
  const clear = async (previous: string) => {
    try {
      for (const name of existsSync(previous) ? readdirSync(previous) : []) {
        const kept = `${appPath}/${name}`
        if (!existsSync(kept) && !(await move(`${previous}/${name}`, kept))) return
      }
      rmSync(previous, { recursive: true, force: true, maxRetries: 9 })
    } catch {}
  }

  /** Returns whether the folder has taken the application's place. */
  const replaceBy = async (folder: string) => {
    if (!existsSync(folder)) return false
    const previous = `${appPath}.previous`
    await clear(previous)
    const isMoved = await move(appPath, previous)
    const isReplaced = isMoved && (await move(folder, appPath))
    if (isMoved && !isReplaced) await move(previous, appPath)
    await clear(previous)
    return isReplaced
  }

  // The pipe closes when the application exits, even if it crashes.
  process.stdin.resume().on('close', async () => {
    await until(isGone)
    if (replacement && !(await replaceBy(replacement))) process.env[failureVariable] = 'true'
    spawn(program, args, { detached: true, stdio: 'ignore', cwd }).unref()
    // This program cannot delete itself, so the application's own Node.js tries until it has ended.
    const removal =
      'fs.rm(process.argv[1], { recursive: true, force: true, maxRetries: 9, retryDelay: 200 }, () => {})'
    if (copyFolder) spawn(program, ['-e', removal, copyFolder], { detached: true, stdio: 'ignore' }).unref()
  })
}
