import { execFile, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'

/** Takes a while, like the real one, and fails if another build is under way. */
const BUILD = `
import { appendFileSync, mkdirSync, rmdirSync } from 'node:fs'
mkdirSync('building')
await new Promise(resolve => setTimeout(resolve, 500))
rmdirSync('building')
mkdirSync('out')
appendFileSync('builds', 'built ')
`

const script = "import('./scripts/setup.mjs').then(setup => setup.buildIfChanged())"
const prepare = script.replace('buildIfChanged', 'preparePackages')

function projectToBuild() {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-setup-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const file of ['package.json', 'package-lock.json', 'scripts/setup.mjs', 'runtime/engine'])
    cpSync(file, join(folder, file), { recursive: true })
  writeFileSync(join(folder, 'scripts/build.mjs'), BUILD)
  return {
    folder,
    start: () => promisify(execFile)(process.execPath, ['--eval', script], { cwd: folder }),
    builds: () => readFileSync(join(folder, 'builds'), 'utf8'),
  }
}

test.each([
  { when: 'three starts at the same time', starts: 3 },
  {
    when: 'a start after one that was killed',
    starts: 1,
    lockedBy: spawnSync(process.execPath, ['--version']).pid,
  },
  {
    when: 'a start after the computer was switched off during one',
    starts: 1,
    lockedBy: process.pid,
    lockedIn: 2000,
  },
])('the application is built once by $when', async ({ starts, lockedBy, lockedIn }) => {
  const { folder, start, builds } = projectToBuild()
  const lock = join(folder, '.preparing')
  if (lockedBy) writeFileSync(lock, String(lockedBy))
  if (lockedIn) utimesSync(lock, new Date(lockedIn, 0), new Date(lockedIn, 0))

  await Promise.all(Array.from({ length: starts }, start))

  expect(builds()).toBe('built ')
})

test('the running application keeps its files until it has ended', async () => {
  const { folder, start, builds } = projectToBuild()
  const application = spawn(process.execPath, [
    '--eval',
    `import(${JSON.stringify(pathToFileURL(join(folder, 'scripts/setup.mjs')))}).then(setup => setup.keepFilesFor(process))
     process.stdin.resume()`,
  ])
  await expect.poll(() => existsSync(join(folder, '.preparing'))).toBe(true)

  const started = start()
  const [told] = await once(started.child.stdout!, 'data')
  expect(told).toMatch(/^The application is running. Quit it/)
  expect(existsSync(join(folder, 'builds'))).toBe(false)
  application.stdin.end()
  await started
  expect(builds()).toBe('built ')
})

test.skipIf(process.platform === 'win32')(
  'a start on a full disk says so and does not block the next one',
  async () => {
    const { folder, start, builds } = projectToBuild()
    const onFullDisk = `trap '' XFSZ; ulimit -f 0; exec "$0" --eval "$1"`
    const { stderr } = spawnSync('sh', ['-c', onFullDisk, process.execPath, script], { cwd: folder })
    expect(String(stderr)).toMatch(/^This folder cannot be written to/)

    await start()
    expect(builds()).toBe('built ')
  },
)

/** Puts a shell script in the place of npm. Returns the options with which a program finds it. */
function replaceNpm(folder: string, npm: string) {
  writeFileSync(join(folder, 'npm'), `#!/bin/sh\n${npm}`, { mode: 0o755 })
  return { cwd: folder, env: { ...process.env, PATH: `${folder}:${process.env.PATH}` } }
}

const nodeForThisSystem = { version: '24.0.0', optional: true, os: process.platform, cpu: process.arch }
const lockOfNode = { packages: { 'node_modules/node': nodeForThisSystem } }

// On Windows npm is a batch file.
test.skipIf(process.platform === 'win32').each([
  { when: 'an interrupted installation', record: undefined, command: 'ci' },
  { when: 'a power cut', record: '', command: 'ci' },
  { when: 'a loss of packages', record: '{"packages":{"node_modules/lost":{}}}', command: 'ci' },
  { when: 'an update', record: '{"packages":{}}', command: 'install' },
  { when: 'a failed download of Node.js', record: '{"packages":{}}', lock: lockOfNode, command: 'install' },
])('after $when, the packages are installed with "npm $command"', ({ record, lock, command }) => {
  const { folder } = projectToBuild()
  if (lock) writeFileSync(join(folder, 'package-lock.json'), JSON.stringify(lock))
  const modules = join(folder, 'node_modules')
  mkdirSync(modules)
  if (record !== undefined) writeFileSync(join(modules, '.package-lock.json'), record)
  const options = replaceNpm(folder, 'ls -A node_modules\necho "npm $1"\nexit 1')

  const { stderr } = spawnSync(process.execPath, ['--eval', prepare], options)
  // The record is missing while npm works, so that an interruption is noticed.
  expect(String(stderr)).toMatch(new RegExp(`^npm ${command}\\n`))
  expect(existsSync(join(modules, '.package-lock.json'))).toBe(command === 'install')
})

test.skipIf(process.platform === 'win32')('an installation that fills the disk leaves no packages', () => {
  const { folder } = projectToBuild()
  const options = replaceNpm(folder, 'mkdir node_modules\necho "npm warn tar TAR_ENTRY_ERROR ENOSPC"')
  const { stderr } = spawnSync(process.execPath, ['--eval', prepare], options)
  expect(String(stderr)).toMatch(/^The disk is full/)
  expect(existsSync(join(folder, 'node_modules'))).toBe(false)
})

test.skipIf(process.platform === 'win32')(
  'an installation whose terminal is closed keeps other starts waiting until npm has ended',
  async () => {
    const { folder } = projectToBuild()
    const options = replaceNpm(folder, `trap '' HUP\ntouch begun\nsleep 1.5\ncp .preparing lock-at-the-end`)
    const inTerminal = `process.stdout.isTTY = true; ${prepare}`
    const installation = spawn(process.execPath, ['--eval', inTerminal], options)
    await expect.poll(() => existsSync(join(folder, 'begun'))).toBe(true)

    installation.stdout.destroy()
    installation.stderr.destroy()
    installation.kill('SIGHUP')
    await once(installation, 'exit')
    expect(readFileSync(join(folder, 'lock-at-the-end'), 'utf8')).toBe(String(installation.pid))
  },
)

test.runIf(process.platform === 'linux')('a user who may not use sudo is told so once', () => {
  const { folder } = projectToBuild()
  for (const program of ['apt-get', 'sudo'])
    writeFileSync(join(folder, program), '#!/bin/sh\necho "$@" >> asked\nexit 1', { mode: 0o755 })
  const atTerminal = `process.stdin.isTTY = true; process.getuid = () => 1000`
  const install = script.replace('buildIfChanged', 'installVirtualDisplay')
  spawnSync(process.execPath, ['--eval', `${atTerminal}; ${install}`], { cwd: folder, env: { PATH: folder } })
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toBe('--validate\n')
})

test.each([
  { version: '18.20.8', isRefused: true },
  { version: '20.18.3', isRefused: true },
  { version: '20.19.0', isRefused: false },
  { version: '22.11.0', isRefused: true },
  { version: '22.12.0', isRefused: false },
  { version: '24.0.0', isRefused: false },
])('whether Node.js $version may install the packages: refused $isRefused', ({ version, isRefused }) => {
  const { folder } = projectToBuild()
  const posing = `Object.defineProperty(process, 'versions', { value: { node: '${version}' } })`
  const { stderr } = spawnSync(process.execPath, ['--eval', `${posing}; ${prepare}`], {
    cwd: folder,
    env: { PATH: '' },
  })
  expect(String(stderr).includes(`This is Node.js ${version}. Install`)).toBe(isRefused)
})

test('packages for other systems that npm lists as installed need not be there', () => {
  const { folder } = projectToBuild()
  const lock = JSON.stringify({
    packages: {
      'node_modules/node-other': { ...nodeForThisSystem, os: 'other' },
      'node_modules/node-musl': nodeForThisSystem,
    },
  })
  mkdirSync(join(folder, 'node_modules'))
  for (const file of ['package-lock.json', 'node_modules/.package-lock.json'])
    writeFileSync(join(folder, file), lock)
  const { stdout } = spawnSync(process.execPath, ['--eval', prepare], { cwd: folder, env: { PATH: '' } })
  expect(String(stdout)).toBe('')
})
