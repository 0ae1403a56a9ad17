// Packs the built application and Node.js into an archive, and writes the update feed next to it.
import { spawn } from 'node:child_process'
import { createHash, createPrivateKey, sign } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { chmod, cp, mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { runnerImport } from 'vite'
import { startOptions, startVariables } from '../runtime/start-variables.mjs'
import { nativeModules } from './build.mjs'
import { collectLicenseNotices } from './license-notices.mjs'
import { root } from './page-scripts.mjs'

const source = JSON.parse(await readFile(join(root, 'package.json'), 'utf8'))

/** Returns the archive's path and size. */
export async function packRelease({ out, version = source.version, notes, compression }) {
  const { module: feeds } = await runnerImport(join(root, 'common/update-feed.ts'), {
    configFile: false,
    logLevel: 'error',
  })
  const system = feeds.updateFeedFolder(process.platform, process.arch)
  const folder = join(resolve(out), system)
  await mkdir(folder, { recursive: true })
  const staging = await mkdtemp(join(folder, '.packing-'))
  try {
    const application = join(staging, source.displayName)
    await assembleRelease(application, version)
    const archive = `${source.displayName.toLowerCase()}-${version}-${system}.tar.gz`
    const packed = await pack(feeds.tarProgram, application, join(staging, archive), compression)
    const feed = feeds.updateFeedSchema.parse({ version, notes, archive, ...packed })
    const key = process.env.VELMORA_UPDATE_PRIVATE_KEY
    if (key) {
      const text = Buffer.from(feeds.signedText(feed, system))
      feed.signature = sign(null, text, createPrivateKey(await readFile(key))).toString('base64')
    }
    await writeJson(join(staging, feeds.UPDATE_FEED_FILE), feed)

    // The feed is moved last, so that it never names a missing archive.
    for (const name of [archive, feeds.UPDATE_FEED_FILE])
      await rename(join(staging, name), join(folder, name))
    return { archive: join(folder, archive), size: packed.size }
  } finally {
    await rm(staging, { recursive: true, force: true })
  }
}

/** Creates the application folder as it is installed on a user's computer. */
export async function assembleRelease(folder, version) {
  const { name, productName, displayName, type, main } = source
  // Source maps are only read by `npm start`, and are larger than the programs.
  const filter = path => !path.endsWith('.map')
  for (const part of ['out', 'dist'])
    await cp(join(root, part), join(folder, part), { recursive: true, filter })
  await writeFile(join(folder, 'LICENSES.txt'), await collectLicenseNotices())
  if (existsSync(join(root, '.env.production')))
    await cp(join(root, '.env.production'), join(folder, '.env.production'))
  for (const module of nativeModules) await copyNativeModule(module, join(folder, 'node_modules'))
  await writeJson(join(folder, 'package.json'), { name, productName, displayName, version, type, main })
  // This file marks the application as packaged.
  await writeJson(join(folder, 'release.json'), { version, packedAt: new Date().toISOString() })

  const isWindows = process.platform === 'win32'
  const node = isWindows ? 'node.exe' : 'node'
  await cp(process.execPath, join(folder, node), { dereference: true })
  const launcher = join(folder, isWindows ? `${displayName}.cmd` : displayName.toLowerCase())
  const script = isWindows ? windowsLauncher(node, main) : unixLauncher(node, main)
  await writeFile(launcher, script)
  await chmod(launcher, 0o755)
}

const unixLauncher = (node, main) =>
  [
    '#!/bin/sh',
    ...Object.entries(startVariables).map(([variable, value]) => `export ${variable}=${value}`),
    'folder=$(dirname "$(readlink -f "$0")")',
    [`exec "$folder/${node}"`, ...startOptions, `"$folder/${main}" "$@"`].join(' '),
    '',
  ].join('\n')

/** Starts Node.js with a hidden console. The paths travel as variables, so that PowerShell never parses them. */
const windowsLauncher = (node, main) =>
  [
    '@setlocal',
    `@set "LAUNCH_PROGRAM=%~dp0${node}"`,
    `@set LAUNCH_ARGUMENTS=${startOptions.join(' ')} "%~dp0${main}" %*`,
    '@powershell -NoProfile -Command "Start-Process -WindowStyle Hidden $env:LAUNCH_PROGRAM $env:LAUNCH_ARGUMENTS"',
    '',
  ].join('\r\n')

/** Copies a native module without its C++ sources and the binaries for other systems. */
async function copyNativeModule(name, modules) {
  const folder = join(root, 'node_modules', name)
  const ownBinary = new RegExp(`${process.platform}(musl)?-${process.arch}\\.node$`)
  const isWanted = path =>
    !/[\\/](deps|src|[^\\/]+\.(md|gyp))$/.test(path.slice(folder.length)) &&
    (!path.endsWith('.node') || ownBinary.test(path))
  await cp(folder, join(modules, name), { recursive: true, filter: isWanted })
}

async function pack(program, folder, archive, level) {
  const tar = spawn(program, ['-cf', '-', basename(folder)], {
    cwd: dirname(folder),
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = new Promise((done, failed) => tar.on('error', failed).on('close', done))
  const hash = createHash('sha256')
  let size = 0
  await pipeline(
    tar.stdout,
    createGzip({ level }),
    async function* (chunks) {
      for await (const chunk of chunks) {
        hash.update(chunk)
        size += chunk.length
        yield chunk
      }
    },
    createWriteStream(archive),
  )
  if (await ended) throw new Error('tar could not pack the application')
  return { size, sha256: hash.digest('hex') }
}

const writeJson = (path, value) => writeFile(path, `${JSON.stringify(value, null, 2)}\n`)
