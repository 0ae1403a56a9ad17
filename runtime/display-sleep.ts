import { spawn } from 'node:child_process'
import { setTimeout as delay } from 'node:timers/promises'
import type { Command } from './system-command'
import type { Off } from './types'

/** Each command keeps the display awake until its standard input is closed. */
const blockers = (reason: string): Command[] => {
  if (process.platform === 'darwin') return [{ program: 'caffeinate', args: ['-di', 'cat'] }]
  if (process.platform === 'win32')
    return [{ program: 'powershell', args: ['-NoProfile', '-Command', windows] }]
  return [
    // GNOME only respects its own session manager; other desktops use systemd.
    { program: 'gnome-session-inhibit', args: ['--inhibit', 'idle:suspend', '--reason', reason, 'cat'] },
    {
      program: 'systemd-inhibit',
      args: ['--what=idle:sleep', `--who=${reason}`, `--why=${reason}`, '--mode=block', 'cat'],
    },
  ]
}

const windows = `
$type = Add-Type -PassThru -Name Power -Namespace Velmora -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
$null = $type::SetThreadExecutionState([uint32]'0x80000003')
$null = [Console]::In.ReadToEnd()`

const failsWithinMs = 300

/** The helper programs exit when their input closes, so they never outlive this process. */
export async function blockDisplaySleep(reason: string): Promise<Off> {
  const started = await Promise.all(
    blockers(reason).map(async ({ program, args }) => {
      const child = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true })
      child.stdin.on('error', () => {})
      const failed = new Promise<true>(resolve =>
        child.on('error', () => resolve(true)).on('exit', () => resolve(true)),
      )
      return (await Promise.race([failed, delay(failsWithinMs)])) ? undefined : child
    }),
  )
  const running = started.filter(child => child !== undefined)
  if (!running.length) throw new Error('This system offers no way to keep the display awake')
  for (const child of running) child.unref()
  return () => {
    for (const child of running) child.stdin.end()
  }
}
