// Installs and builds what a fresh clone needs. It uses only Node's own modules and does nothing the second time.
import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import fs, {
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { uptime } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { findBrowser } from '../runtime/engine/find-browser.mjs'

// Older versions of Node.js, which `installPackages` refuses, lack `import.meta.dirname` and the export `statfsSync`.
export const root = dirname(dirname(fileURLToPath(import.meta.url)))

/** The package names for each system package manager. */
const managers = [
  {
    program: 'apt-get',
    refresh: ['update'],
    // It waits for another installation to end, such as one whose terminal was closed or an update of the system.
    install: ['install', '--yes', '--no-install-recommends', '--option=DPkg::Lock::Timeout=600'],
    env: ['DEBIAN_FRONTEND=noninteractive'],
    packages: {
      browser: ['chromium'],
      dialogs: ['zenity'],
      fonts: ['fonts-noto-cjk'],
      display: ['xvfb', 'openbox', 'xdotool', 'x11-xserver-utils'],
    },
  },
  {
    program: 'dnf',
    install: ['install', '--assumeyes'],
    packages: {
      browser: ['chromium'],
      dialogs: ['zenity'],
      fonts: ['google-noto-sans-cjk-fonts'],
      display: ['xorg-x11-server-Xvfb', 'openbox', 'xdotool', 'xrdb'],
    },
  },
  {
    program: 'pacman',
    install: ['-Sy', '--noconfirm', '--needed'],
    packages: {
      browser: ['chromium'],
      dialogs: ['zenity'],
      fonts: ['noto-fonts-cjk'],
      display: ['xorg-server-xvfb', 'openbox', 'xdotool', 'xorg-xrdb'],
    },
  },
]

export const isInstalled = program =>
  (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, program)))

// Writing to a terminal that was closed fails. That must not end this script before the program that it waits for.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

/** Exits with a one-line instruction for the user. */
export function giveUp(line) {
  console.error(line)
  process.exit(1)
}

/** Runs a program that ends at once. */
function run(program, args) {
  const { status, stdout } = spawnSync(program, args, { cwd: root, encoding: 'utf8' })
  return { hasWorked: status === 0, output: stdout?.trim() }
}

/** Counts the minutes and seconds in a terminal, as a sign that the work goes on. Returns the function that stops it. */
function showElapsedTime() {
  if (!process.stdout.isTTY) return () => {}
  const start = Date.now()
  const timer = setInterval(() => {
    const seconds = Math.round((Date.now() - start) / 1000)
    process.stdout.write(`\r  ${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`)
  }, 1000)
  return () => {
    clearInterval(timer)
    process.stdout.write('\r\x1b[K')
  }
}

/**
 * Runs a program that may take minutes, or a line of the shell if there are no arguments. It shows no output, which
 * explains a failure. After a Ctrl+C, npm still works for a while and then deletes what it has installed. The next
 * start must not begin before that, so this process ends together with the program.
 */
async function runLong(program, args) {
  const options = { cwd: root, stdio: ['ignore', 'pipe', 'pipe'] }
  const child = args ? spawn(program, args, options) : spawn(program, { ...options, shell: true })
  let isInterrupted = false
  const stopForwarding = forwardSignals(
    () => child,
    () => {
      if (!isInterrupted) console.log('\nStopping. To stop at once, press Ctrl+C again …')
      isInterrupted = true
    },
  )
  let output = ''
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', text => (output += text))
  const stopTime = showElapsedTime()
  try {
    const [code] = await once(child, 'close')
    return { hasWorked: code === 0, output: output.trim() }
  } catch (error) {
    return { hasWorked: false, output: String(error) }
  } finally {
    stopTime()
    stopForwarding()
    if (isInterrupted) process.exit(1)
  }
}

/** Installs with the system's package manager. Needs root or `sudo`. */
async function installFromSystem(thing) {
  const manager = process.platform === 'linux' && managers.find(({ program }) => isInstalled(program))
  if (!manager) return false
  const isRoot = process.getuid() === 0
  const mustAsk = !isRoot && process.stdin.isTTY
  if (!isRoot && !(isInstalled('sudo') && (mustAsk || run('sudo', ['-n', 'true']).hasWorked))) return false
  const names = manager.packages[thing]
  console.log(`Installing ${names.join(', ')}. This takes about a minute …`)
  // The password is asked for first, because the elapsed time would write over the question.
  if (mustAsk && spawnSync('sudo', ['--validate'], { stdio: 'inherit' }).status !== 0) return false
  const asRoot = args => {
    const command = [...(isRoot ? [] : ['sudo']), 'env', ...(manager.env ?? []), manager.program, ...args]
    return runLong(command[0], command.slice(1))
  }
  if (manager.refresh) await asRoot(manager.refresh)
  const { hasWorked, output } = await asRoot([...manager.install, ...names])
  if (!hasWorked) console.error(output)
  return hasWorked
}

/** Holds the id of the process that installs or builds, or of the application. One that was killed leaves it behind. */
const lock = join(root, '.preparing')
const releaseLock = () => rmSync(lock, { force: true })

function takeLock() {
  try {
    writeFileSync(lock, String(process.pid), { flag: 'wx' })
    return true
  } catch (error) {
    if (error.code === 'EEXIST') return false
    // A full disk leaves an empty file, for which the next start would wait forever.
    releaseLock()
    giveUp(
      `This folder cannot be written to. Check its permissions and the free disk space.\n${error.message}`,
    )
  }
}

function isLockAbandoned() {
  try {
    // After a restart of the computer, another program may have the same id.
    if (statSync(lock).mtimeMs < Date.now() - uptime() * 1000) return true
    process.kill(Number.parseInt(readFileSync(lock, 'utf8'), 10), 0)
    return false
  } catch (error) {
    return error.code === 'ESRCH'
  }
}

const ofApplication = ' application'

/** Lets later starts install and build only when the application has ended, because it loads more files as it runs. */
export function keepFilesFor(application) {
  try {
    if (isLockAbandoned()) releaseLock()
    writeFileSync(lock, application.pid + ofApplication, { flag: 'wx' })
    process.once('exit', releaseLock)
  } catch (error) {
    // A folder that cannot be written to is not built again either.
    if (error.code === 'ENOSPC') releaseLock()
  }
}

function reasonToWait() {
  try {
    if (readFileSync(lock, 'utf8').endsWith(ofApplication))
      return 'The application is running. Quit it, so that the new version can be built …'
  } catch {
    // The lock has just been released.
  }
  return 'Waiting for another start, which is installing or building …'
}

/** Does the work unless it is done. Two starts at once would write the same files, so the second one waits. */
async function doOnce(isDone, work) {
  if (isDone()) return
  for (let isTold = false; !takeLock(); ) {
    if (isLockAbandoned()) {
      releaseLock()
      continue
    }
    if (!isTold) console.log(reasonToWait())
    isTold = true
    await delay(200)
  }
  process.once('exit', releaseLock)
  if (!isDone()) await work()
  process.off('exit', releaseLock)
  releaseLock()
}

const readJson = file => JSON.parse(readFileSync(join(root, file), 'utf8'))

const modules = join(root, 'node_modules')
const installationRecord = join(modules, '.package-lock.json')

/**
 * Returns npm's record of the installed packages, unless some have been deleted since. npm writes it last, so an
 * interrupted installation has none. Some versions of npm also list the optional packages that they have left out.
 */
function readInstallationRecord() {
  try {
    const record = JSON.parse(readFileSync(installationRecord, 'utf8'))
    for (const [path, { optional }] of Object.entries(record.packages)) {
      if (existsSync(join(root, path))) continue
      if (!optional) return undefined
      delete record.packages[path]
    }
    return record
  } catch {
    return undefined
  }
}

/** Compares npm's record of the installed packages with the lock file. */
function arePackagesInstalled() {
  const installed = readInstallationRecord()?.packages
  if (!installed) return false
  const isInstalledOrNotNeeded = ([path, wanted]) =>
    !path ||
    installed[path]?.version === wanted.version ||
    (wanted.optional && !installed[path] && !isForThisSystem(path, wanted))
  return Object.entries(readJson('package-lock.json').packages).every(isInstalledOrNotNeeded)
}

/**
 * Tells programs such as the packaged Node.js, which npm silently leaves out when it cannot download them. The name
 * tells whether a package needs musl, because some versions of npm delete that from the lock file.
 */
function isForThisSystem(path, { os, cpu }) {
  const isFor = (names, name) => [names].flat().includes(name)
  return isFor(os, process.platform) && isFor(cpu, process.arch) && path.endsWith('-musl') === hasMusl()
}

let isMuslFound
/** Tells Linux systems with musl from those with glibc. The report takes several milliseconds. */
function hasMusl() {
  process.report.excludeNetwork = true
  return (isMuslFound ??=
    process.platform === 'linux' && !process.report.getReport().header.glibcVersionRuntime)
}

/** With other versions of Node.js, npm silently leaves out programs that the build needs. */
function canInstall() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  return major === 20 ? minor >= 19 : major === 22 ? minor >= 12 : major > 22
}

/** The packages take 1 GB, npm's cache 0.4 GB and the build 0.1 GB. */
const diskIsFull = 'The disk is full. Make sure that 2 GB are free, and try again.'

async function installPackages() {
  if (!canInstall())
    giveUp(
      `This is Node.js ${process.versions.node}. Install the current version from https://nodejs.org and try again.`,
    )
  console.log(
    'Installing the packages of package-lock.json. The first time, this takes two to five minutes …',
  )
  // `npm install` keeps the packages that are there already, even incomplete ones from an interrupted installation.
  const record = readInstallationRecord()
  const command = record ? 'install' : 'ci'
  rmSync(installationRecord, { force: true })
  releasePackagedNode()
  // Companies that inspect encrypted connections have an authority of their own, which npm would not trust by itself.
  process.env.NODE_USE_SYSTEM_CA = '1'
  // On Windows npm is a batch file, which only the shell runs. Some versions would change the lock file while saving.
  const { hasWorked, output } = await runLong(
    `npm ${command} --no-save --no-audit --no-fund --include=optional`,
  )
  // npm goes on when a file does not fit on the disk. It can leave half a Node.js, which the next `npm start` would use.
  const isIncomplete = output.includes('TAR_ENTRY_ERROR ENOSPC')
  if (hasWorked && !isIncomplete && arePackagesInstalled()) return
  if (isIncomplete) rmSync(modules, { recursive: true, force: true })
  // After other failures, npm restores the packages.
  else if (record) writeFileSync(installationRecord, JSON.stringify(record))
  if (output.includes('ENOSPC')) giveUp(diskIsFull)
  console.error(output)
  giveUp('The npm packages could not be installed. Check the network connection and try again.')
}

/** Outside of `node_modules`, which `npm ci` deletes. */
const replacedNode = join(root, '.replaced-node.exe')

/**
 * From the second start on, `npm start` runs this script in the packaged Node.js. Windows does not let npm replace a
 * running program, but a running program can be moved. A copy takes its place, in case npm fails or is interrupted.
 */
function releasePackagedNode() {
  const program = process.execPath
  if (process.platform !== 'win32' || !program.startsWith(modules)) return
  renameSync(program, replacedNode)
  copyFileSync(replacedNode, program)
}

function deleteReplacedNode() {
  try {
    rmSync(replacedNode, { force: true })
  } catch {
    // It is still running and will be deleted at a later start.
  }
}

/**
 * Returns the Node.js that runs the application, its tests and its builds. It is installed as a package, which exists
 * for most systems. On the others, the Node.js that is already there must be as new.
 */
function findOwnNode() {
  const { optionalDependencies } = readJson('package.json')
  const file = process.platform === 'win32' ? 'bin/node.exe' : 'bin/node'
  const isCurrent = program => realpathSync(program) === realpathSync(process.execPath)
  const program = Object.keys(optionalDependencies)
    .map(name => join(root, 'node_modules', name, file))
    .find(existsSync)
  // A system may have the right processor but lack the C library that the program needs.
  if (program && (isCurrent(program) || run(program, ['--version']).hasWorked)) return program
  const line = Number.parseInt(Object.values(optionalDependencies)[0], 10)
  if (Number.parseInt(process.versions.node, 10) === line) return process.execPath
  giveUp(
    `No package brings Node.js for this system (${process.platform}, ${process.arch}). Install Node.js ${line} and try again.`,
  )
}

/** Installs the packages. A script that was started by another Node.js continues in the application's own one. */
export async function preparePackages() {
  // The build tool takes the rest of such a path for a part of a web address.
  if (/[#?]/.test(root)) giveUp(`Move this folder to a path without "#" and "?", and try again:\n${root}`)
  deleteReplacedNode()
  const wasInstalled = arePackagesInstalled()
  await doOnce(arePackagesInstalled, installPackages)
  const program = findOwnNode()
  // The installation may have replaced the program that runs this script.
  const isOutdated = !wasInstalled && run(program, ['--version']).output !== process.version
  if (realpathSync(program) === realpathSync(process.execPath) && !isOutdated) return
  const script = spawn(program, [...process.execArgv, ...process.argv.slice(1)], { stdio: 'inherit' })
  forwardSignals(() => script)
  const [code] = await once(script, 'exit')
  process.exit(code ?? 1)
}

/**
 * Passes a request to end on to a child process. A terminal already sends its Ctrl+C to both processes. Returns the
 * function that stops this.
 */
export function forwardSignals(getChild, onSignal = () => {}) {
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP']
  const forward = signal => {
    onSignal()
    if (!process.stdin.isTTY) getChild().kill(signal)
  }
  for (const signal of signals) process.on(signal, forward)
  return () => {
    for (const signal of signals) process.off(signal, forward)
  }
}

export async function installBrowser() {
  if (findBrowser()) return
  const { VELMORA_BROWSER } = process.env
  if (VELMORA_BROWSER) giveUp(`VELMORA_BROWSER names no program: ${VELMORA_BROWSER}`)
  if ((await installFromSystem('browser')) && findBrowser()) return
  giveUp(
    'No browser found. Install Chrome, Edge or Chromium, or name one in the environment variable VELMORA_BROWSER.',
  )
}

/** Without these fonts Chinese text shows as empty boxes. A failure only prints a warning. */
export async function installChineseFonts() {
  if (process.platform !== 'linux') return
  const { stdout } = spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' })
  if (!stdout?.trim() && !(await installFromSystem('fonts')))
    console.warn('No font with Chinese characters found; install one, such as "Noto Sans CJK".')
}

/** Without such a program the engine's file dialogs are used, which ignore Enter and empty a file when saving over it. */
export async function installFileDialogs() {
  const isLinuxDesktop = process.platform === 'linux' && process.env.XDG_CURRENT_DESKTOP
  if (isLinuxDesktop && !['zenity', 'kdialog'].some(isInstalled) && !(await installFromSystem('dialogs')))
    console.warn('File dialogs work better with "zenity" or "kdialog" installed.')
}

/** Installs what the tests need: a virtual display, a window manager and a tool that sends keys and clicks. */
export const installVirtualDisplay = async (...more) =>
  ['Xvfb', 'openbox', 'xdotool', ...more].every(isInstalled) || installFromSystem('display')

export const sourceFolders = [
  'bridge',
  'common',
  'main',
  'publish-server',
  'runtime',
  'scripts',
  'service',
  'ui',
  'worker',
]

function sourceHash() {
  const hash = createHash('sha256')
  const add = path => {
    const { mtimeMs, size } = statSync(join(root, path))
    hash.update(`${path} ${mtimeMs} ${size}\n`)
  }
  for (const folder of sourceFolders.filter(folder => existsSync(join(root, folder))))
    for (const entry of readdirSync(join(root, folder), { recursive: true, withFileTypes: true }))
      if (entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
        add(join((entry.parentPath ?? entry.path).slice(root.length + 1), entry.name))
  for (const file of ['package.json', 'package-lock.json']) add(file)
  return hash.digest('hex')
}

/** Builds when a source file has changed since the last build. */
export async function buildIfChanged() {
  const note = join(root, 'out/built-from')
  const hash = sourceHash()
  const isBuilt = () => existsSync(note) && readFileSync(note, 'utf8') === hash
  await doOnce(isBuilt, () => {
    console.log('Building …')
    const { status } = spawnSync(process.execPath, [join(root, 'scripts/build.mjs')], { stdio: 'inherit' })
    if (status === 0) return writeFileSync(note, hash)
    const { bavail, bsize } = fs.statfsSync(root)
    giveUp(bavail * bsize < 20e6 ? diskIsFull : 'The build failed.')
  })
}
