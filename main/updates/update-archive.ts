import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createReadStream, createWriteStream } from 'node:fs'
import { copyFile, mkdir, open, readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { AppError } from '../../common/app-error'
import { renameWithRetry } from '../../common/files'
import { tarProgram, type UpdateFeed } from '../../common/update-feed'

const STALL_TIMEOUT_MS = 60_000

/**
 * Downloads the archive into the folder, resuming an interrupted download, and returns its path. A file whose size or
 * hash differs from the feed is discarded.
 */
export async function downloadArchive(
  url: string,
  { size, sha256 }: UpdateFeed,
  folder: string,
  onProgress: (percent: number) => void,
): Promise<string> {
  const archive = join(folder, `${sha256}.tar.gz`)
  if (await isIntact(archive, sha256)) return archive

  await mkdir(folder, { recursive: true })
  const partial = `${archive}.part`
  for (const name of await readdir(folder))
    if (join(folder, name) !== partial) await rm(join(folder, name), { recursive: true, force: true })

  const received = await sizeOf(partial)
  if (received !== size) await fetchRest(url, partial, received < size ? received : 0, size, onProgress)
  if (!(await isIntact(partial, sha256))) {
    await rm(partial, { force: true })
    throw new AppError('update_error', '更新包已损坏，已删除，请重新检查更新')
  }
  renameWithRetry(partial, archive)
  return archive
}

async function fetchRest(
  url: string,
  file: string,
  received: number,
  size: number,
  onProgress: (percent: number) => void,
) {
  const stalled = new AbortController()
  const reason = new AppError('update_error', '更新服务器一分钟没有传来数据，请检查网络后重试')
  const timer = setTimeout(() => stalled.abort(reason), STALL_TIMEOUT_MS)
  try {
    const response = await fetch(url, {
      headers: { 'Accept-Encoding': 'identity', ...(received ? { Range: `bytes=${received}-` } : {}) },
      signal: stalled.signal,
    })
    if (!response.ok || !response.body) throw new AppError('update_error', `HTTP ${response.status}`)
    const goesOn =
      response.status === 206 && response.headers.get('content-range')?.startsWith(`bytes ${received}-`)
    let total = goesOn ? received : 0
    await pipeline(
      Readable.fromWeb(response.body as any),
      async function* (chunks: AsyncIterable<Uint8Array>) {
        for await (const chunk of chunks) {
          timer.refresh()
          total += chunk.length
          if (total > size) throw new AppError('update_error', '更新包的大小与发布信息不符')
          onProgress((total / size) * 100)
          yield chunk
        }
      },
      createWriteStream(file, { flags: goesOn ? 'a' : 'w' }),
    )
  } finally {
    clearTimeout(timer)
  }
}

const sizeOf = async (file: string) => (await stat(file).catch(() => undefined))?.size ?? 0

export async function isIntact(file: string, sha256: string): Promise<boolean> {
  const hash = createHash('sha256')
  try {
    await pipeline(createReadStream(file), hash)
  } catch {
    return false
  }
  return hash.digest('hex') === sha256
}

/** Unpacks the application into its own folder and verifies that it has the expected version. */
export async function unpackArchive(archive: string, folder: string, version: string) {
  await rm(folder, { recursive: true, force: true })
  await mkdir(folder)
  try {
    await extract(archive, folder)
    const unpacked = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8')).version
    if (unpacked !== version) throw new Error(`更新包的版本是 ${unpacked}，而不是 ${version}`)
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
}

/** No path is an argument, because on Windows tar reads its arguments in the system's code page. */
async function extract(archive: string, folder: string) {
  const input = await open(archive)
  try {
    const tar = spawn(tarProgram, ['-xzf', '-', '--strip-components=1'], {
      cwd: folder,
      stdio: [input.fd, 'ignore', 'pipe'],
      windowsHide: true,
    })
    const [[code], complaint] = await Promise.all([once(tar, 'close'), text(tar.stderr!)])
    if (code !== 0) throw new Error(complaint.trim() || `tar: ${code}`)
  } finally {
    await input.close()
  }
}

/**
 * Copies the installation's environment files into the new version, or the user would land on another service. The
 * maker's `.env.production` is taken from the new version when that brings one.
 */
export async function keepEnvFiles(installed: string, unpacked: string) {
  const bringsProduction = (await readdir(unpacked)).includes('.env.production')
  for (const name of await readdir(installed))
    if (/^\.env(\.|$)/.test(name) && !(name === '.env.production' && bringsProduction))
      await copyFile(join(installed, name), join(unpacked, name))
}
