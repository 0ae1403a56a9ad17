import { type ChildProcess, spawn } from 'node:child_process'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { hideClientCertificates } from './client-certificates'
import { localeVariables } from './locale'
import { openProfile, type ProfileSettings, writeSettings } from './profile'
import { Connection } from './protocol'
import { logInToProxies, proxyVariables } from './proxies'
import { engineSwitches, type Switches, toArguments } from './switches'

interface LaunchOptions {
  /** The path of the browser's executable. */
  browser: string
  /** The visible engine draws the application's windows; the headless one draws web views. */
  kind: 'window' | 'view'
  profileFolder: string
  /** Merged with the switches that every engine gets. */
  switches?: Switches
  /** Written to the profile's preferences before the start. */
  settings?: ProfileSettings
  /** The same for the settings that apply to the whole engine. */
  localState?: object
  crashDumpsPath?: string
  /** Called when the process exists. It takes a few hundred milliseconds until it answers the first commands. */
  onSpawn?(connection: Connection): void
}

export interface EngineExit {
  code: number | null
  signal: NodeJS.Signals | null
}

export interface Engine {
  readonly connection: Connection
  readonly process: ChildProcess
  readonly profileFolder: string
  readonly userAgent: string
  readonly exited: Promise<EngineExit>
  /** Closes the engine gracefully, so that it saves its profile. Resolves when the process has exited. */
  close(): Promise<void>
  kill(): void
}

/** A busy computer may need several seconds to save the profile with its cookies. */
const closingTimeoutMs = 10_000

/** Saves a process of about 25 MB. */
const networkInProcess = { 'enable-features': 'NetworkServiceInProcess2' }

const switchesOfKind = {
  window: networkInProcess,
  view: {
    headless: 'new',
    // The back/forward cache would restore a page with stale automation overlays.
    'disable-features': 'BackForwardCache',
    // External pages keep a separate network process where it can have a sandbox. On Linux it has none.
    ...(process.platform === 'linux' && networkInProcess),
  },
} satisfies Record<LaunchOptions['kind'], Switches>

export async function launchEngine(options: LaunchOptions): Promise<Engine> {
  const [profileFolder, locale] = await Promise.all([
    openProfile(options.profileFolder, options.settings),
    localeVariables(),
  ])
  if (options.localState) await writeSettings(join(profileFolder, 'Local State'), options.localState)
  const switches = engineSwitches({
    'user-data-dir': profileFolder,
    ...switchesOfKind[options.kind],
    ...options.switches,
  })
  const env = {
    ...process.env,
    ...locale,
    ...(options.kind === 'view' && (await hideClientCertificates(join(profileFolder, 'home')))),
    ...(options.kind === 'view' && proxyVariables),
    BREAKPAD_DUMP_LOCATION: options.crashDumpsPath,
  }
  const child = spawn(
    options.browser,
    [...toArguments(switches), ...(options.kind === 'view' ? ['about:blank'] : [])],
    {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env,
      // In its own process group the engine does not get the terminal's Ctrl+C, so the application can close it
      // gracefully.
      detached: process.platform !== 'win32',
    },
  )
  let errorOutput = ''
  child.stderr!.on('data', chunk => {
    errorOutput = (errorOutput + chunk).slice(-2000)
  })
  const exited = new Promise<EngineExit>((resolve, reject) =>
    child.on('exit', (code, signal) => resolve({ code, signal })).on('error', reject),
  )
  exited.catch(() => {})
  const connection = new Connection(child.stdio[4] as Readable, child.stdio[3] as Writable)
  options.onSpawn?.(connection)
  logInToProxies(connection)
  const failed = exited.then(({ code, signal }) => {
    throw new Error(
      `The browser ${options.browser} ended at its start (${signal ?? code}).\n${errorOutput.trim()}`,
    )
  })
  failed.catch(() => {})
  // A broken pipe only means that the engine exited early. The exit error has the useful message.
  const { userAgent } = await Promise.race([
    connection.browser.send('Browser.getVersion').catch(() => failed),
    failed,
  ])

  const kill = () => void child.kill('SIGKILL')
  const close = async () => {
    connection.browser.send('Browser.close').catch(() => {})
    const timeout = new AbortController()
    await Promise.race([
      exited,
      delay(closingTimeoutMs, undefined, { signal: timeout.signal }).then(kill, () => {}),
    ])
    timeout.abort()
    await exited
  }
  return { connection, process: child, profileFolder, userAgent, exited, close, kill }
}
