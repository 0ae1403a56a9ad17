import { spawn } from 'node:child_process'
import { copyFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** What this process was given. Start-up adds to it what the next start must find out anew. */
const environment = { ...process.env }

/**
 * Starts the application anew once this process is gone. `replacement` is a folder that takes the place of `appPath`
 * in between; when it can't, the application starts as it was.
 */
export function relaunchAfterExit(appPath: string, replacement?: string) {
  // A link that this process was started with has been dealt with.
  const args = [...process.execArgv, ...process.argv.slice(1).filter(arg => !/^\w+:\/\//.test(arg))]
  const order: RelaunchOrder = {
    pid: process.pid,
    appPath,
    replacement,
    program: process.execPath,
    args,
    cwd: process.cwd(),
  }
  const waiter = spawn(waitingProgram(replacement), ['-e', `(${waitAndStart})(${JSON.stringify(order)})`], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    env: environment,
    cwd: tmpdir(),
  })
  waiter.unref()
}

/** Windows moves no folder from which a program runs. */
function waitingProgram(replacement?: string) {
  if (!replacement || process.platform !== 'win32') return process.execPath
  const copy = join(tmpdir(), 'velmora-relaunch.exe')
  copyFileSync(process.execPath, copy)
  return copy
}

interface RelaunchOrder {
  pid: number
  appPath: string
  replacement?: string
  program: string
  args: string[]
  cwd: string
}

/** Runs as the text of a process of its own: it may use nothing from outside. */
function waitAndStart({ pid, appPath, replacement, program, args, cwd }: RelaunchOrder) {
  const { existsSync, renameSync, rmSync } = process.getBuiltinModule('node:fs')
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
  // Windows frees the files of a process a moment after its end.
  const move = (from: string, to: string) =>
    until(() => {
      try {
        renameSync(from, to)
        return true
      } catch {
        return false
      }
    })

  // The other end of the pipe closes with the process, however it ends.
  process.stdin.resume().on('close', async () => {
    await until(isGone)
    if (replacement && existsSync(replacement)) {
      const previous = `${appPath}.previous`
      rmSync(previous, { recursive: true, force: true })
      if ((await move(appPath, previous)) && !(await move(replacement, appPath)))
        await move(previous, appPath)
      rmSync(previous, { recursive: true, force: true })
    }
    spawn(program, args, { detached: true, stdio: 'ignore', cwd }).unref()
  })
}
