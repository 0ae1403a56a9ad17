import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { z } from 'zod'
import { AppError } from '../../common/app-error'
import { log } from '../base/log'
import { checkRateLimit } from './call-limit'
import { inspectFailuresWith, runInEnvelope } from './ipc-envelope'

const error = vi.spyOn(log, 'error')
afterEach(() => error.mockClear())

const schema = z.object({
  fields: z.array(z.object({ name: z.string('名称无效'), title: z.string().max(3).optional() })),
})
const item = { name: 'a' }

test.each<[string, () => unknown, unknown]>([
  ['a value', () => 0, { data: 0 }],
  ['a promise', async () => '', { data: '' }],
  ['nothing', () => {}, { data: undefined }],
  [
    'a failure with a code',
    () => {
      throw new AppError('conflict', '目标文件已存在', { filename: 'a' })
    },
    { error: { code: 'conflict', message: '目标文件已存在', details: { filename: 'a' } } },
  ],
  [
    'a write to a full disk',
    () => {
      const cause = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
      throw new AppError('query_failed', 'Insert failed', undefined, { cause })
    },
    { error: { code: 'disk_full', message: '磁盘空间不足' } },
  ],
  [
    'a new folder in a folder that is write-protected',
    () => {
      throw Object.assign(new Error('EROFS: read-only file system, mkdir'), { code: 'EROFS', path: '/a' })
    },
    {
      error: {
        code: 'io_error',
        message: '文件写入权限不足，请检查保存路径权限',
        details: { type: 'permission_denied' },
      },
    },
  ],
  [
    'any other failure',
    async () => {
      throw new Error('secret path')
    },
    { error: { code: 'internal', message: 'Internal error' } },
  ],
  [
    'a value that the schema refuses',
    () => schema.parse({ fields: [item, item, { name: 1 }] }),
    {
      error: {
        code: 'validation',
        message: '名称无效',
        details: { issues: [{ path: 'fields.2.name', message: '名称无效' }] },
      },
    },
  ],
  [
    'a text that is too long',
    () => schema.parse({ fields: [{ ...item, title: '很长的标题' }] }),
    {
      error: {
        code: 'validation',
        message: '标题太长，最多 3 个字',
        details: { issues: [{ path: 'fields.0.title', message: '标题太长，最多 3 个字' }] },
      },
    },
  ],
  [
    'a form with several values beyond their limits',
    () => {
      const texts = z.array(z.string()).max(1)
      const number = z.number().min(1).max(9)
      z.object({
        name: z.string().min(1),
        aliases: texts,
        keywords: texts,
        first: number,
        last: number,
      }).parse({ name: '', aliases: ['a', 'b'], keywords: ['a'], first: 0, last: 10 })
    },
    {
      error: {
        code: 'validation',
        message: '请填写名称',
        details: {
          issues: [
            { path: 'name', message: '请填写名称' },
            { path: 'aliases', message: '别名不能超过 1 项' },
            { path: 'first', message: '内容不能小于 1' },
            { path: 'last', message: '内容不能超过 9' },
          ],
        },
      },
    },
  ],
])('%s is returned in the envelope', async (_, run, reply) => {
  inspectFailuresWith(() => {
    throw new Error('an inspection that fails itself')
  })
  expect(await runInEnvelope('test', run)).toEqual(reply)
})

describe('call limit', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())
  const call = (channel: string) => () => checkRateLimit(channel, 10)

  test('the 11th call within a minute is rejected, and the count resets in the next minute', () => {
    const create = call('brands:create')
    for (let i = 0; i < 10; i++) create()
    expect(create).toThrow('Rate limit exceeded for brands:create')
    expect(create).toThrow()
    expect(call('another')).not.toThrow()
    vi.advanceTimersByTime(60_001)
    expect(create).not.toThrow()
  })

  test('three rejected calls within half an hour write one security log line', () => {
    const remove = call('brands:delete')
    for (let i = 0; i < 10; i++) remove()
    expect(remove).toThrow()
    vi.advanceTimersByTime(30 * 60_000)
    for (let i = 0; i < 10; i++) remove()
    for (let i = 0; i < 5; i++) expect(remove).toThrow()
    expect(error.mock.calls).toEqual([['[security] Excessive rate limit violations for brands:delete: 3']])
  })
})
