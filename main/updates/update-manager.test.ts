import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UpdateStatus } from '../../common/ipc/requests-system'
import { signedText, tarProgram, type UpdateFeed, updateFeedFolder } from '../../common/update-feed'
import type { Application, AppWindow } from '../../runtime/types'
import { newProcessState } from '../base/process-state'
import { UpdateManager } from './update-manager'

const folder = updateFeedFolder(process.platform, process.arch)
let dir: string
let appPath: string
let server: Server
let requests: string[]
/** The server breaks the connection after this many bytes of the archive. */
let breakAfter: number
/** While this is set, the server keeps that connection, and each call sends one more byte. */
let trickle: (() => void) | undefined
let supportsRanges: boolean
let statuses: UpdateStatus[]
let tracked: unknown[]
let quits: number
let relaunched: unknown[]

beforeEach(async () => {
  dir = mkdtempSync(join(tmpdir(), 'accounts-updates-'))
  appPath = join(dir, 'app')
  mkdirSync(appPath)
  requests = []
  breakAfter = Infinity
  trickle = undefined
  supportsRanges = true
  statuses = []
  tracked = []
  relaunched = []
  quits = 0
  server = createServer((request, response) => {
    requests.push([request.url!.split('/').at(-1), request.headers.range].filter(Boolean).join(' '))
    const range = supportsRanges ? request.headers.range : undefined
    const file = join(dir, 'server', request.url!)
    if (!existsSync(file)) return response.writeHead(404).end()
    const start = Number(/\d+/.exec(range ?? '')?.[0] ?? 0)
    const body = readFileSync(file).subarray(start)
    response.writeHead(range ? 206 : 200, {
      'Content-Length': body.length,
      ...(range
        ? { 'Content-Range': `bytes ${start}-${start + body.length - 1}/${start + body.length}` }
        : {}),
    })
    if (file.endsWith('.json') || body.length <= breakAfter) response.end(body)
    else {
      response.write(body.subarray(0, breakAfter))
      if (trickle) trickle = () => response.write(body.subarray(breakAfter, ++breakAfter))
      else void vi.waitUntil(() => savedBytes() > 0, { timeout: 30_000 }).then(() => response.destroy())
    }
  }).listen(0, '127.0.0.1')
  await new Promise(done => server.once('listening', done))
  vi.stubEnv('VELMORA_UPDATE_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}`)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  server.closeAllConnections()
  server.close()
  rmSync(dir, { recursive: true })
})

/** Data that the client has not read yet is lost when the connection breaks. */
function savedBytes() {
  const downloads = join(dir, 'data/velmora-updater')
  return Math.max(0, ...readdirSync(downloads).map(name => statSync(join(downloads, name)).size))
}

/** Publishes a release on the server: an archive with a package.json and some filler. */
function release(version: string, changes: Partial<UpdateFeed> = {}) {
  const content = join(dir, 'content')
  const offered = join(dir, 'server', folder)
  for (const path of [content, offered]) mkdirSync(path, { recursive: true })
  writeFileSync(join(content, 'package.json'), JSON.stringify({ version }))
  writeFileSync(
    join(content, 'weight'),
    Buffer.from(Array.from({ length: 200_000 }, () => Math.random() * 256)),
  )
  const archive = `app-${version}.tar.gz`
  writeFileSync(join(offered, archive), execFileSync(tarProgram, ['-czf', '-', 'content'], { cwd: dir }))
  const bytes = readFileSync(join(offered, archive))
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  const feed: UpdateFeed = {
    version,
    archive,
    size: bytes.length,
    sha256,
    notes: ['快了', { note: '稳了' }],
    ...changes,
  }
  writeFileSync(join(offered, 'latest.json'), JSON.stringify(feed))
  return feed
}

function startRun({ version = '1.9.9', isPackaged = true, localServiceUrl = '' } = {}) {
  const state = newProcessState()
  const application = {
    version,
    isPackaged,
    appPath,
    quit: () => quits++,
    relaunch: (replacement?: string) => relaunched.push(replacement),
  } as unknown as Application
  const manager = new UpdateManager(
    application,
    (_, properties) => tracked.push(properties),
    state,
    join(dir, 'data'),
    localServiceUrl,
  )
  manager.init({
    isDestroyed: false,
    send: (_: string, status: any) => statuses.push(status),
  } as unknown as AppWindow)
  return { manager, state }
}
const reached = (manager: UpdateManager, status: UpdateStatus['status']) =>
  expect.poll(() => manager.getStatus().status).toBe(status)

test('a newer version is found, downloaded and installed over the old one', async () => {
  release('1.10.0')
  const { manager, state } = startRun()
  const check = await manager.checkForUpdates()
  expect(check).toEqual({ available: true, version: '1.10.0', notes: ['快了', { note: '稳了' }] })
  await reached(manager, 'downloaded')
  expect([...new Set(statuses.map(({ status }) => status))]).toEqual([
    'checking',
    'available',
    'downloading',
    'downloaded',
  ])
  const release1 = { version: '1.10.0', notes: '快了\n稳了' }
  expect(statuses.slice(-2)).toEqual([
    { status: 'downloading', percent: 100, ...release1 },
    { status: 'downloaded', ...release1 },
  ])
  expect(tracked).toEqual([
    { step: 'check_start', target_version: '' },
    { step: 'downloading', target_version: '1.10.0' },
    { step: 'downloaded', target_version: '1.10.0' },
  ])

  await manager.restartAndInstall()
  expect([quits, state.isRestartingForUpdate]).toEqual([1, true])
  expect(relaunched).toEqual([])
  for (const _ of [1, 2]) manager.relaunchIfRestarting()
  expect(relaunched).toHaveLength(1)
  expect(JSON.parse(readFileSync(join(relaunched[0] as string, 'package.json'), 'utf8')).version).toBe(
    '1.10.0',
  )
})

test('asking for the restart several times leaves the new version complete', async () => {
  release('1.10.0')
  const { manager } = startRun()
  await manager.checkForUpdates()
  await reached(manager, 'downloaded')
  await Promise.all([manager.restartAndInstall(), manager.restartAndInstall()])
  writeFileSync(`${appPath}.update/mark`, 'Nobody has touched this folder since.')
  await manager.restartAndInstall()
  expect(readdirSync(`${appPath}.update`)).toEqual(['mark', 'package.json', 'weight'])
})

test.each([
  ['is resumed', true],
  ['starts anew when the server always sends the whole archive', false],
])('an interrupted download %s', async (_, canResume) => {
  supportsRanges = canResume
  const { size } = release('1.10.0')
  const { manager } = startRun()
  breakAfter = 100_000
  await manager.checkForUpdates()
  await reached(manager, 'error')
  breakAfter = Infinity
  await manager.checkForUpdates()
  await reached(manager, 'downloaded')
  const rest = Number(/bytes=(\d+)-/.exec(requests.at(-1)!)?.[1])
  expect(rest).toBeGreaterThan(0)
  expect(rest).toBeLessThan(size)
})

test('a slow download goes on until it receives nothing for a minute, and the next check resumes it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  release('1.10.0')
  const { manager } = startRun()
  breakAfter = 100_000
  trickle = () => {}
  await manager.checkForUpdates()
  for (let minute = 0; minute < 2; minute++) {
    await expect.poll(savedBytes).toBe(breakAfter)
    await vi.advanceTimersByTimeAsync(50_000)
    expect(manager.getStatus().status).toBe('downloading')
    trickle()
  }
  await expect.poll(savedBytes).toBe(breakAfter)
  await vi.advanceTimersByTimeAsync(60_000)
  await reached(manager, 'error')
  expect(manager.getStatus().error).toBe('更新服务器一分钟没有传来数据，请检查网络后重试')
  trickle = undefined

  breakAfter = Infinity
  await manager.checkForUpdates()
  await reached(manager, 'downloaded')
  expect(requests.at(-1)).toMatch(/bytes=100002-/)
})

test('a damaged archive is refused, and so is one that was changed after the download, until it is downloaded anew', async () => {
  const downloads = join(dir, 'data/velmora-updater')
  release('1.10.0', { sha256: 'a'.repeat(64) })
  const { manager } = startRun()
  await manager.checkForUpdates()
  await reached(manager, 'error')
  expect(manager.getStatus()).toEqual({ status: 'error', error: '更新包已损坏，已删除，请重新检查更新' })
  expect(readdirSync(downloads)).toEqual([])
  const install = () => manager.restartAndInstall()
  const notDownloaded = { code: 'update_error', message: '更新尚未下载完成，请先检查更新。' }
  await expect(install()).rejects.toMatchObject(notDownloaded)

  release('1.10.0')
  await manager.checkForUpdates()
  await reached(manager, 'downloaded')
  const [archive] = readdirSync(downloads)
  writeFileSync(join(downloads, archive), 'something else')
  await expect(install()).rejects.toMatchObject({ message: '更新安装失败: 更新包已损坏，请重新检查更新' })
  expect(manager.getStatus()).toEqual({ status: 'error', error: '更新包已损坏，请重新检查更新' })
  await expect(install()).rejects.toMatchObject(notDownloaded)
  manager.relaunchIfRestarting()
  expect([quits, relaunched, readdirSync(dir).includes('app.update')]).toEqual([0, [], false])

  await manager.checkForUpdates()
  await reached(manager, 'downloaded')
  await install()
  expect(quits).toBe(1)
})

test('with the maker’s public key set, only signed releases are accepted', async () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const signatureOf = (feed: UpdateFeed) =>
    sign(null, Buffer.from(signedText(feed, folder)), privateKey).toString('base64')
  const key = publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
  const { manager } = startRun()
  manager.pauseAutoDownload()
  const check = () => manager.checkForUpdates()
  const refusal = { code: 'update_error', message: '更新检查失败: 更新包的签名无效' }

  const feed = release('1.10.0')
  const write = (signature?: string) =>
    writeFileSync(join(dir, 'server', folder, 'latest.json'), JSON.stringify({ ...feed, signature }))
  write(signatureOf(feed))
  await expect(check()).rejects.toMatchObject(refusal)
  vi.stubEnv('VELMORA_UPDATE_PUBLIC_KEY', key)
  expect(await check()).toMatchObject({ available: true })
  for (const signature of [undefined, signatureOf({ ...feed, version: '1.9.0' })]) {
    write(signature)
    await expect(check()).rejects.toMatchObject(refusal)
  }
})

test('an available update waits while disk space is low', async () => {
  release('1.10.0')
  const { manager } = startRun()
  manager.pauseAutoDownload()
  await manager.checkForUpdates()
  expect(manager.getStatus().status).toBe('available')
  manager.resumeAutoDownload()
  expect(requests).toEqual(['latest.json'])
  await manager.checkForUpdates()
  await reached(manager, 'downloaded')
})

test.each(['1.9.9', '1.9.9-beta.1'])(
  '%s is no update for 1.9.9, and ends earlier downloads',
  async offered => {
    release(offered)
    const { manager } = startRun()
    const downloads = join(dir, 'data/velmora-updater')
    mkdirSync(downloads, { recursive: true })
    expect(await manager.checkForUpdates()).toMatchObject({ available: false })
    expect(manager.getStatus()).toEqual({ status: 'up-to-date' })
    await expect.poll(() => existsSync(downloads)).toBe(false)
  },
)

const invalid = '更新服务器地址未配置或无效，请检查 VELMORA_UPDATE_URL 环境变量。'
test.each([
  [`https://\${HOST}/updates`, invalid],
  ['ftp://127.0.0.1/', invalid],
  ['http://updates.example/', invalid],
  ['http://127.0.0.1:59999', '无法连接到更新服务器，请检查网络连接。'],
])('an update server at %s: %s', async (address, message) => {
  vi.stubEnv('VELMORA_UPDATE_URL', address)
  await expect(startRun().manager.checkForUpdates()).rejects.toMatchObject({ code: 'update_error', message })
})

test('a development run updates only when a server is configured, and restarts unchanged', async () => {
  release('1.10.0')
  const { manager } = startRun({ isPackaged: false })
  expect(readFileSync(join(appPath, 'dev-app-update.yml'), 'utf8')).toBe(
    `provider: generic\nurl: ${process.env.VELMORA_UPDATE_URL}\nupdaterCacheDirName: velmora-updater\n`,
  )
  expect(await manager.checkForUpdates()).toMatchObject({ available: true })
  await reached(manager, 'downloaded')
  await manager.restartAndInstall()
  manager.relaunchIfRestarting()
  expect([quits, relaunched]).toEqual([1, [undefined]])

  rmSync(join(appPath, 'dev-app-update.yml'))
  vi.stubEnv('VELMORA_UPDATE_URL', '')
  const asked = requests.length
  expect(await startRun({ isPackaged: false }).manager.checkForUpdates()).toEqual({ available: false })
  expect([requests.length, readdirSync(appPath)]).toEqual([asked, []])
})

test("an update keeps the installation's environment files", async () => {
  for (const name of ['.env', '.env.local', '.env.production'])
    writeFileSync(join(appPath, name), 'installed')
  mkdirSync(join(dir, 'content'))
  writeFileSync(join(dir, 'content/.env.production'), 'new')
  release('1.10.0')
  const { manager } = startRun()
  await manager.checkForUpdates()
  await reached(manager, 'downloaded')
  await manager.restartAndInstall()
  const read = (name: string) => readFileSync(join(`${appPath}.update`, name), 'utf8')
  expect(['.env', '.env.local', '.env.production'].map(read)).toEqual(['installed', 'installed', 'new'])
})

test('a missing feed is an error, except at the local service', async () => {
  await expect(startRun().manager.checkForUpdates()).rejects.toMatchObject({ code: 'update_error' })
  const { manager } = startRun({ localServiceUrl: process.env.VELMORA_UPDATE_URL })
  expect(await manager.checkForUpdates()).toMatchObject({ available: false })
})
