import { fork } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { nodeProcess } from '../../scripts/build.mjs'
import { root } from '../../scripts/page-scripts.mjs'
import { startLocalService } from './local-service'

const folder = mkdtempSync(join(tmpdir(), 'velmora-local-service-'))
const entry = join(folder, 'start.mjs')
const options = { entry, dataFolder: join(folder, 'data'), pageOrigins: ['https://app.velmora.localhost'] }

beforeAll(async () => {
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'), 'junction')
  await build(nodeProcess('service/start.ts', folder, 'start.mjs'))
  await build(nodeProcess('main/shell/local-service.ts', folder, 'starter.mjs'))
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

function isRunning(processId: number) {
  try {
    return process.kill(processId, 0)
  } catch {
    return false
  }
}

const isUp = (url: string) =>
  fetch(`${url}/terms`).then(
    ({ ok }) => ok,
    () => false,
  )

test('the service uses another port when its own is taken, outlives signals, restarts after a crash, and ends on stop', async () => {
  const occupant = createServer().listen(0, '127.0.0.1')
  await once(occupant, 'listening')
  const { port } = occupant.address() as { port: number }
  const service = await startLocalService({ ...options, port })
  try {
    expect(service.url).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/)
    expect(service.url).not.toContain(`:${port}`)
    expect(await isUp(service.url)).toBe(true)

    await service.started
    const crashed = service.processId
    // Windows knows no signals and would end the process at the first.
    if (process.platform !== 'win32')
      for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.kill(crashed, signal)
    expect([await isUp(service.url), service.processId]).toEqual([true, crashed])
    process.kill(crashed, 'SIGKILL')
    await expect.poll(() => isRunning(crashed), { interval: 5 }).toBe(false)
    // No other program can take the port meanwhile, on either loopback address.
    for (const host of ['127.0.0.1', '::1'])
      await expect(
        once(createServer().listen(Number(new URL(service.url).port), host), 'listening'),
      ).rejects.toThrow()
    await expect.poll(() => isUp(service.url)).toBe(true)
    expect(service.processId).not.toBe(crashed)
  } finally {
    await service.stop()
    occupant.close()
  }
  expect(await isUp(service.url)).toBe(false)
})

test('it returns to the port of its first run when that is free, and starts despite a damaged note of it', async () => {
  const dataFolder = join(folder, 'port-data')
  const portOfRun = async () => {
    const service = await startLocalService({ ...options, dataFolder, port: 0 })
    await service.started
    await service.stop()
    return Number(new URL(service.url).port)
  }
  const port = await portOfRun()
  expect(await portOfRun()).toBe(port)

  const occupant = createServer().listen(port, '127.0.0.1')
  await once(occupant, 'listening')
  const otherPort = await portOfRun()
  occupant.close()
  expect(otherPort).not.toBe(port)
  expect(await portOfRun()).toBe(port)

  writeFileSync(join(dataFolder, 'first-port'), '99999')
  expect(await portOfRun()).toBeGreaterThan(0)
})

test('a stop leaves no process behind, also while the service is starting again after a crash', async () => {
  const started = join(folder, 'started')
  const noted = join(folder, 'noted.mjs')
  writeFileSync(
    noted,
    `import { appendFileSync } from 'node:fs'
    appendFileSync(${JSON.stringify(started)}, process.pid + ' ')
    await import('./start.mjs')`,
  )
  const service = await startLocalService({
    ...options,
    entry: noted,
    dataFolder: join(folder, 'crash-data'),
  })
  const processes = () => readFileSync(started, 'utf8').trim().split(' ').map(Number)
  await service.started
  process.kill(service.processId, 'SIGKILL')
  await expect.poll(processes, { interval: 5 }).toHaveLength(2)
  await service.stop()
  expect(processes().filter(isRunning)).toEqual([])
  expect(await isUp(service.url)).toBe(false)
})

test('it ends when the application is killed', async () => {
  const program = join(folder, 'application.mjs')
  writeFileSync(
    program,
    `import { startLocalService } from './starter.mjs'
    process.send(await startLocalService(${JSON.stringify(options)}))`,
  )
  const application = fork(program)
  const [{ url }] = (await once(application, 'message')) as [{ url: string }]
  expect(await isUp(url)).toBe(true)
  application.kill('SIGKILL')
  await expect.poll(() => isUp(url)).toBe(false)
})

test('a service that cannot start reports the reason', async () => {
  const service = await startLocalService({ ...options, dataFolder: join(entry, 'data') })
  await expect(service.started).rejects.toThrow('本地服务未能启动')
  expect(await isUp(service.url)).toBe(false)
})

test.each(['it takes too long', 'the user quits'])(
  'a service that hangs at its start is ended when %s',
  async when => {
    const noted = join(folder, 'hanging-process')
    const hanging = join(folder, 'hanging.mjs')
    writeFileSync(
      hanging,
      `import { writeFileSync } from 'node:fs'
    process.on('message', () => {}) // keeps it running until the application ends
    writeFileSync(${JSON.stringify(noted)}, String(process.pid))`,
    )
    const timeLimit = new AbortController()
    const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(timeLimit.signal)
    const service = await startLocalService({ ...options, entry: hanging })
    timeout.mockRestore()
    const isQuitting = when === 'the user quits'
    // Whoever quits is not told that the service did not start.
    const outcome = isQuitting
      ? expect(service.started).resolves.toBeUndefined()
      : expect(service.started).rejects.toThrow('本地服务未能启动')
    await expect.poll(() => existsSync(noted) && readFileSync(noted, 'utf8')).toBe(String(service.processId))
    if (isQuitting) await service.stop()
    else timeLimit.abort()
    await outcome
    await expect.poll(() => isRunning(service.processId)).toBe(false)
  },
)
