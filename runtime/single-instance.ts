import { createHash } from 'node:crypto'
import { mkdir, realpath, rm, stat } from 'node:fs/promises'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'

/** The system allows socket paths of about a hundred characters. */
const longestSocketPath = 100
const takeoverTimeoutMs = 3000
/** The reply of an instance that is ending. The connection then lasts as long as that instance. */
const waitForMyEnd = 'wait'

export interface InstanceLock {
  /** From now on, later starts wait until the lock is free instead of handing their message over. */
  keepStartsWaiting(): void
  close(): void
}

/**
 * Returns the lock, or undefined if another instance holds it; that instance then receives `message`. The lock is a
 * socket, so it cannot outlive its process.
 */
export async function takeInstanceLock(
  folder: string,
  message: unknown,
  onMessage: (message: any) => void,
): Promise<InstanceLock | undefined> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const address = await socketAddress(folder)
  const guard = join(folder, 'instance.starting')
  while (true) {
    if (await handOver(address, message)) return undefined
    // If two instances start at once, only one at a time has the guard folder.
    const mayTakeOver = await mkdir(guard).then(
      () => true,
      error => {
        if (error.code !== 'EEXIST') throw error
        return false
      },
    )
    if (mayTakeOver) {
      try {
        // Another start may have taken the lock since this one found it free.
        if (await isListening(address)) continue
        if (process.platform !== 'win32') await rm(address, { force: true })
        return await listen(address, onMessage)
      } finally {
        await rm(guard, { recursive: true, force: true })
      }
    }
    const started = await stat(guard).catch(() => undefined)
    // The difference can be negative if the clock was set back.
    if (started && Math.abs(Date.now() - started.mtimeMs) > takeoverTimeoutMs)
      await rm(guard, { recursive: true, force: true })
    await delay(20)
  }
}

async function socketAddress(folder: string): Promise<string> {
  // On Windows the real path also has the case in which the folder was created.
  const hash = createHash('sha256')
    .update(await realpath(folder))
    .digest('hex')
    .slice(0, 16)
  if (process.platform === 'win32') return `\\\\.\\pipe\\velmora-${hash}`
  const beside = join(folder, 'instance.sock')
  if (beside.length <= longestSocketPath) return beside
  const own = join(tmpdir(), `velmora-${userInfo().uid}`)
  await mkdir(own, { recursive: true, mode: 0o700 })
  if ((await stat(own)).uid !== userInfo().uid) throw new Error(`${own} belongs to another user`)
  return join(own, `${hash}.sock`)
}

function isListening(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address)
    socket.on('error', () => resolve(false))
    socket.on('connect', () => {
      socket.destroy()
      resolve(true)
    })
  })
}

function handOver(address: string, message: unknown): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address)
    socket.on('error', () => resolve(false))
    socket.on('connect', () => socket.end(JSON.stringify(message)))
    let reply = ''
    socket.on('data', chunk => {
      reply += chunk
    })
    // The other end closes once it has read everything.
    socket.on('close', hadError => resolve(!hadError && reply !== waitForMyEnd))
  })
}

function listen(address: string, onMessage: (message: any) => void): Promise<InstanceLock> {
  const waiting: Socket[] = []
  let isEnding = false
  const server = createServer({ allowHalfOpen: true }, async socket => {
    socket.on('error', () => {})
    if (isEnding) {
      waiting.push(socket)
      return socket.write(waitForMyEnd)
    }
    const received = await text(socket).catch(() => '')
    socket.end()
    if (received) onMessage(JSON.parse(received))
  })
  const lock: InstanceLock = {
    keepStartsWaiting() {
      isEnding = true
    },
    close() {
      server.close()
      for (const socket of waiting) socket.destroy()
    },
  }
  return new Promise((resolve, reject) => {
    server.on('error', reject)
    server.listen(address, () => {
      server.unref()
      resolve(lock)
    })
  })
}
