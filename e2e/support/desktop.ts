import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import puppeteer, { type Browser } from 'puppeteer-core'
import { startVariables } from '../../runtime/start-variables.mjs'
import { PAGE_ORIGIN } from '../../runtime/types'
import { startVirtualDisplay } from '../../scripts/virtual-display.mjs'

const builtApplication = join(import.meta.dirname, '../../out/main/start.js')
const mainPage = new RegExp(`^${PAGE_ORIGIN}/(?!window)`)
const START_TIMEOUT_MS = 20_000

/** Runs the built application on its own virtual display and with its own home folder. */
export class Desktop {
  /** The home folder, which receives everything that the application and the system write. */
  readonly folder = mkdtempSync(join(tmpdir(), 'velmora-e2e-'))
  #screen!: Awaited<ReturnType<typeof startVirtualDisplay>>
  readonly #children: ChildProcess[] = []
  /** The command that `launch` runs. */
  command: string[]

  constructor(
    readonly userDataDir = '',
    program = builtApplication,
  ) {
    this.userDataDir ||= join(this.folder, 'data')
    this.command = [process.execPath, program]
  }

  async start(screen?: Parameters<typeof startVirtualDisplay>[0]) {
    this.#screen = await startVirtualDisplay(screen)
    // After the first simulated key, the window manager sets up its shortcuts again and can miss one, such as Alt+F4.
    this.xdotool('key', 'Shift_L')
  }

  async stop() {
    await this.endProcesses()
    this.#screen?.stop()
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  /** Kills whatever a test has left running, including services that it has paused. */
  async endProcesses() {
    for (const child of this.#children) child.kill('SIGKILL')
    for (let left = this.processes(); left.length; left = this.processes()) {
      for (const id of left) spawnSync('kill', ['-9', id])
      await delay(50)
    }
  }

  /** Stops the display, as logging out does. */
  endSession() {
    this.#screen.stop()
  }

  /** The display's name, for the DISPLAY environment variable. */
  get display() {
    return this.#screen.display
  }

  /** Starts the application as a user would. */
  launch(args: string[] = [], env: Record<string, string> = {}) {
    const [file, ...ownArgs] = this.command
    const child = spawn(file, [...ownArgs, ...args], {
      cwd: this.folder, // Like a desktop launcher, start outside the application's own folder.
      env: {
        PATH: process.env.PATH,
        LANG: 'zh_CN.UTF-8',
        HOME: this.folder,
        XDG_CONFIG_HOME: join(this.folder, 'config'),
        XDG_DATA_HOME: join(this.folder, 'share'),
        DISPLAY: this.#screen.display,
        VELMORA_USER_DATA_DIR: this.userDataDir,
        ...startVariables,
        ...env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    this.#children.push(child)
    let output = ''
    for (const stream of [child.stdout, child.stderr]) stream.on('data', text => (output += text))
    return {
      process: child,
      /** Resolves with the exit code. */
      exited: once(child, 'close').then(([code]) => code as number | null),
      output: () => output,
    }
  }

  /** Starts the application and attaches to its main window once the page has loaded. */
  async open(env?: Record<string, string>) {
    const application = await this.connect(env)
    return { ...application, page: await mainPageOf(application.browser) }
  }

  /** Starts the application and connects to the engine that renders its windows. */
  async connect(env?: Record<string, string>) {
    rmSync(this.#activePort, { force: true })
    const application = this.launch(['--remote-debugging-port=0'], env)
    const hasEnded = () => application.process.exitCode !== null
    const browser = await this.#findEngine(hasEnded).catch(error => {
      throw new Error(`${error.message}\n${application.output()}`)
    })
    return { ...application, browser }
  }

  /** Returns the main window's page after the application has restarted itself. */
  async findRestarted() {
    return mainPageOf(await this.#findEngine())
  }

  /** Forgets the running engine, so that `findRestarted` waits for the next one. */
  awaitRestart() {
    rmSync(this.#activePort)
  }

  async #findEngine(hasEnded = () => false) {
    const portFile = () => (existsSync(this.#activePort) ? readFileSync(this.#activePort, 'utf8') : '')
    for (const end = Date.now() + START_TIMEOUT_MS; !portFile().includes('\n'); await delay(50))
      if (hasEnded() || Date.now() > end) throw new Error('The application did not start')

    const browserURL = `http://127.0.0.1:${portFile().split('\n')[0]}`
    return puppeteer.connect({ browserURL, defaultViewport: null })
  }

  /** The file that the window engine writes once its debugging port is open. */
  get #activePort() {
    return join(this.userDataDir, 'engines/window/DevToolsActivePort')
  }

  /** Returns the ids of all processes that use the user-data folder, including engines and services. */
  processes() {
    return readdirSync('/proc').filter(id => {
      try {
        return /^\d+$/.test(id) && readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(this.userDataDir)
      } catch {
        return false
      }
    })
  }

  commandOf = (id: string) => readFileSync(`/proc/${id}/cmdline`, 'utf8')

  /** Returns a PATH value with which no system browser can be opened. */
  pathWithoutBrowser() {
    const tools = join(this.folder, 'tools')
    mkdirSync(tools, { recursive: true })
    writeFileSync(join(tools, 'xdg-open'), '#!/bin/sh\nexit 3', { mode: 0o755 })
    return `${tools}:${process.env.PATH}`
  }

  /** Returns a value for PATH in which the given programs are not installed. */
  pathWithout(...programs: string[]) {
    const links = mkdtempSync(join(this.folder, 'path-'))
    const seen = new Set(programs)
    for (const folder of process.env.PATH!.split(':').filter(existsSync))
      for (const name of readdirSync(folder).filter(name => !seen.has(name))) {
        seen.add(name)
        symlinkSync(join(folder, name), join(links, name))
      }
    return links
  }

  /** Sends real key presses to the focused window. */
  async press(...keys: string[]) {
    this.xdotool('key', ...keys)
  }

  /** Runs xdotool to act on the display like a user or window manager, and returns its output. */
  xdotool(...args: string[]) {
    const env = { ...process.env, DISPLAY: this.#screen.display, LC_ALL: 'C.UTF-8' }
    return execFileSync('xdotool', args, { env, encoding: 'utf8' }).trim()
  }
}

async function mainPageOf(browser: Browser) {
  // Windows without a bridge have the address "/window".
  const find = () => browser.targets().find(target => mainPage.test(target.url()))
  // Poll, because no URL change event is sent when a page leaves its start page very early.
  while (!find()) await delay(20)
  const page = (await find()!.page())!
  // The target reports the URL before the page has navigated to it.
  const hasLoaded = (origin: string) => location.origin === origin && document.readyState === 'complete'
  await page.waitForFunction(hasLoaded, {}, PAGE_ORIGIN)
  return page
}
