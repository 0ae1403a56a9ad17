// Packs the built application, with the Node.js that runs it, into an archive, and writes the feed file that offers
// it as an update. The folder `release` can be served as it is: the update server's address is its address.
// Options: --version=1.10.0 --notes="What is new" --out=FOLDER; VELMORA_UPDATE_PRIVATE_KEY names a PEM file to sign with.
import { spawn } from 'node:child_process'
import { createHash, createPrivateKey, sign } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { chmod, cp, mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { basename, dirname, join, resolve } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { parseArgs } from 'node:util'
import { createGzip } from 'node:zlib'
import { runnerImport } from 'vite'
import { buildPages, buildProcesses, nativeModules } from './build.mjs'
import { root } from './page-scripts.mjs'

const {
  module: { signedText, UPDATE_FEED_FILE, updateFeedFolder, updateFeedSchema },
} = await runnerImport(join(root, 'common/update-feed.ts'), { configFile: false, logLevel: 'error' })

const text = { type: 'string' }
const { values: options } = parseArgs({ options: { version: text, notes: text, out: text } })
const source = JSON.parse(await readFile(join(root, 'package.json'), 'utf8'))
const version = options.version ?? source.version
const system = updateFeedFolder(process.platform, process.arch)
const releases = join(resolve(options.out ?? join(root, 'release')), system)

await Promise.all([buildProcesses(), buildPages()])
await mkdir(releases, { recursive: true })
const staging = await mkdtemp(join(releases, '.packing-'))
try {
  const application = join(staging, source.displayName)
  await assemble(application)
  const archive = `${source.displayName.toLowerCase()}-${version}-${system}.tar.gz`
  const packed = await pack(application, join(staging, archive))
  const feed = updateFeedSchema.parse({ version, notes: options.notes, archive, ...packed })
  const key = process.env.VELMORA_UPDATE_PRIVATE_KEY
  if (key) feed.signature = signature(feed, await readFile(key))

  // The feed comes last: it never names an archive that isn't there.
  await rename(join(staging, archive), join(releases, archive))
  await writeFile(join(staging, UPDATE_FEED_FILE), `${JSON.stringify(feed, null, 2)}\n`)
  await rename(join(staging, UPDATE_FEED_FILE), join(releases, UPDATE_FEED_FILE))
  console.log(`${join(releases, archive)} (${(packed.size / 1e6).toFixed(0)} MB)`)
} finally {
  await rm(staging, { recursive: true, force: true })
}

/** The application folder as it runs on a user's computer. */
async function assemble(folder) {
  for (const part of ['out', 'dist']) await cp(join(root, part), join(folder, part), { recursive: true })
  for (const name of nativeModules) await copyModule(name, root, join(folder, 'node_modules'))
  const { name, productName, displayName, type, main } = source
  await writeJson(join(folder, 'package.json'), { name, productName, displayName, version, type, main })
  await writeJson(join(folder, 'release.json'), { version, system, packedAt: new Date().toISOString() })

  const node = process.platform === 'win32' ? 'node.exe' : 'node'
  await cp(process.execPath, join(folder, node), { dereference: true })
  const [launcher, script] =
    process.platform === 'win32'
      ? [`${displayName}.cmd`, `@start "" /min "%~dp0${node}" "%~dp0${main}" %*\r\n`]
      : [
          displayName.toLowerCase(),
          `#!/bin/sh\nfolder=$(dirname "$(readlink -f "$0")")\nexec "$folder/${node}" "$folder/${main}" "$@"\n`,
        ]
  await writeFile(join(folder, launcher), script)
  await chmod(join(folder, launcher), 0o755)
}

/** The module and what it needs to run, without the sources from which it was compiled. */
async function copyModule(name, from, modules) {
  const require = createRequire(join(from, 'package.json'))
  const folder = dirname(require.resolve(`${name}/package.json`))
  const leftOut = /[\\/](deps|src|obj|obj\.target|test_extension\.node|[^\\/]+\.(a|map|md|gyp))$/
  await cp(folder, join(modules, name), {
    recursive: true,
    filter: path => !leftOut.test(path.slice(folder.length)),
  })
  const { dependencies = {} } = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'))
  for (const needed of Object.keys(dependencies))
    if (needed !== 'prebuild-install') await copyModule(needed, folder, modules)
}

async function pack(folder, archive) {
  const tar = spawn('tar', ['-cf', '-', '-C', dirname(folder), basename(folder)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = new Promise((done, failed) => tar.on('error', failed).on('close', done))
  const hash = createHash('sha256')
  let size = 0
  await pipeline(
    tar.stdout,
    createGzip(),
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

function signature(feed, pem) {
  return sign(null, Buffer.from(signedText(feed, system)), createPrivateKey(pem)).toString('base64')
}

function writeJson(path, value) {
  return writeFile(path, `${JSON.stringify(value, null, 2)}\n`)
}
