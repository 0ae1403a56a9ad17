/*
 * Runs a session bus of its own, starts an ibus daemon on it and switches it to the libpinyin
 * engine, then returns the two variables that connect other programs to that bus.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Desktop } from './desktop'

export const hasPinyin = existsSync('/usr/share/ibus/component/libpinyin.xml')

/** Starts the pinyin input method on a desktop. Returns the environment of the programs that are to use it. */
export async function startPinyin(desktop: Desktop) {
  const own = {
    ...process.env,
    HOME: desktop.folder,
    XDG_CONFIG_HOME: join(desktop.folder, 'config'),
    DISPLAY: desktop.display,
    LANG: 'C.UTF-8',
  }
  mkdirSync(own.XDG_CONFIG_HOME, { recursive: true })
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    env: own,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [address] = await once(bus.stdout!, 'data')
  const env = { GTK_IM_MODULE: 'ibus', DBUS_SESSION_BUS_ADDRESS: String(address).trim() }
  // The daemon and each `ibus` command get this same object, so the bus address has to be in it
  // before they start.
  Object.assign(own, env)
  const daemon = spawn('ibus-daemon', ['--panel=disable'], { env: own, stdio: 'ignore' })
  const ibus = (...args: string[]) =>
    spawnSync('ibus', ['engine', ...args], { env: own, encoding: 'utf8' }).stdout
  // A daemon that has just started may not take the request yet, so it is repeated until ibus
  // reports the engine.
  while (!ibus().includes('libpinyin')) {
    ibus('libpinyin')
    await delay(100)
  }
  return {
    env,
    stop() {
      daemon.kill()
      bus.kill()
    },
  }
}
