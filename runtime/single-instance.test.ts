import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, expect, test, vi } from 'vitest'
import { takeInstanceLock } from './single-instance'

// A busy computer can hold up one of several starts between any two steps.
let heldUpMs = 0
vi.mock('node:fs/promises', async importOriginal => {
  const files = await importOriginal<typeof import('node:fs/promises')>()
  const mkdir = async (...args: Parameters<typeof files.mkdir>) => {
    if (String(args[0]).endsWith('instance.starting')) await delay((heldUpMs += 10))
    return files.mkdir(...args)
  }
  return { ...files, mkdir }
})

const root = mkdtempSync(join(tmpdir(), 'instance-'))
afterAll(() => rmSync(root, { recursive: true }))

test.each([
  { where: 'a short path', folder: join(root, 'short') },
  { where: 'a path longer than a socket may have', folder: join(root, 'long'.repeat(40)) },
])(
  'one of several simultaneous starts on $where gets the lock and receives the other messages',
  async ({ folder }) => {
    const heard: string[] = []
    const starts = ['a', '数据', 'c', 'd', 'e']
    const locks = await Promise.all(
      starts.map(name => takeInstanceLock(folder, name, said => heard.push(said))),
    )
    const [first, ...more] = locks.filter(lock => lock !== undefined)
    expect(more).toEqual([])
    const others = starts.filter((_, index) => !locks[index])
    await expect.poll(() => heard.sort()).toEqual(others.sort())

    first.keepStartsWaiting()
    const next = takeInstanceLock(folder, 'f', () => {})
    await expect(Promise.race([next, delay(100, 'waiting')])).resolves.toBe('waiting')
    first.close()
    ;(await next)!.close()
    expect(heard).not.toContain('f')
    expect(existsSync(folder) ? readdirSync(folder) : []).toEqual([])
  },
)

test('the lock is found through every path to the folder', async () => {
  const folder = join(root, 'real'.repeat(30))
  const other = join(root, 'other'.repeat(30))
  const lock = await takeInstanceLock(folder, 'a', () => {})
  symlinkSync(folder, other, 'junction')
  expect(await takeInstanceLock(other, 'b', () => {})).toBeUndefined()
  lock!.close()
})

test.skipIf(process.platform === 'win32')('a lock whose process was killed is free', async () => {
  const folder = join(root, 'killed')
  const program = `require('fs').mkdirSync('${folder}'); require('net').createServer().listen('${folder}/instance.sock', () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', program])
  expect(readdirSync(folder)).toEqual(['instance.sock'])
  const lock = await takeInstanceLock(folder, '', () => {})
  lock!.close()
})

test.runIf(process.platform === 'linux')('rejects for an unwritable folder instead of waiting', async () => {
  await expect(takeInstanceLock('/proc', '', () => {})).rejects.toThrow('/proc/instance.starting')
})
