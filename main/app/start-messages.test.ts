import { existsSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { TestApplication, TestWindow } from '../shell/testing'
import type { Services } from './services'
import { tellOfFailedStart, tellOfStartProblems } from './start-messages'

beforeEach(() => void vi.stubEnv('VELMORA_SERVICE_URL', ''))
afterEach(() => void vi.unstubAllEnvs())

const healthy = { started: Promise.resolve(undefined) }
const failure = (code: string, cause?: Error) => Object.assign(new Error('reason', { cause }), { code })
const backupTime = new Date(2026, 2, 1, 9, 30)

/** Returns what the user reads after a start: the title, the message and the details of every dialog. */
async function told(
  own: { application?: TestApplication; [service: string]: unknown },
  databaseFailure?: unknown,
) {
  const { application = new TestApplication() } = own
  const services = { application, userDataDir: '/data', database: {}, localService: healthy, ...own }
  await tellOfStartProblems(services as unknown as Services, databaseFailure)
  return application.messages.map(({ title, message, detail }) => [title, message, detail].join('\n'))
}

test.each<[string, Parameters<typeof told>[0], unknown, RegExp[]]>([
  ['without a problem', {}, undefined, []],
  [
    'after an update that could not replace the application',
    { application: Object.assign(new TestApplication('/app'), { hasReplacementFailed: true }) },
    undefined,
    [/^更新没有安装\n.*重新更新。\n\/app$/],
  ],
  ['on a full disk', {}, failure('ENOSPC'), [/^数据库无法打开\n.*\n磁盘空间不足/]],
  ['without permission', {}, new Error('', { cause: failure('EACCES') }), [/\n没有权限读写数据文件/]],
  ['while another program holds the file', {}, failure('SQLITE_BUSY'), [/\n数据文件正被另一个程序占用/]],
  ['on a broken disk', {}, failure('SQLITE_IOERR_READ'), [/\n磁盘读写出错/]],
  ['for an unknown reason', {}, failure('?'), [/技术支持提供这条信息：\nreason$/]],
  [
    'with a damaged database',
    {},
    new AppError('internal', '', { damagedFiles: ['/data/velmora.db', '/data/velmora.db-wal'] }),
    [/把下面的文件移到别处保存.*\n\/data\/velmora\.db\n\/data\/velmora\.db-wal$/],
  ],
  ['with an error that names no files', {}, new AppError('internal', 'reason', {}), [/信息：\nreason$/]],
  [
    'with databases that backups have replaced',
    { database: { restoredFrom: backupTime }, localService: { started: Promise.resolve('restored') } },
    undefined,
    [/^数据已从备份恢复\n.* 2026\/3\/1 09:30:00 的备份/, /^账户数据已损坏\n.*使用原来的账户名和密码/],
  ],
  [
    'with a new account database',
    { localService: { started: Promise.resolve('reset') } },
    undefined,
    [/^账户数据已损坏\n.*重新创建账户/],
  ],
  [
    'without the local service',
    {
      localService: {
        get started() {
          return Promise.reject(new Error())
        },
      },
    },
    undefined,
    [/^本地服务未能启动\n.*\n\/data$/],
  ],
  ['with neither service nor port', { localService: undefined }, undefined, [/^本地服务未能启动/]],
  // One cause, such as a full disk, usually explains both.
  ['with neither database nor service', { localService: undefined }, failure('ENOSPC'), [/^数据库无法打开/]],
])('after a start %s the user is told what to do', async (_, own, databaseFailure, messages) => {
  expect(await told(own, databaseFailure)).toEqual(messages.map(text => expect.stringMatching(text)))
})

test('an online service needs no local one', async () => {
  vi.stubEnv('VELMORA_SERVICE_URL', 'https://service.test')
  expect(await told({ localService: undefined })).toEqual([])
})

test('a message waits until the window has loaded', async () => {
  const mainWindow = new TestWindow()
  mainWindow.isLoading = true
  const application = new TestApplication()
  const telling = told({ application, mainWindow }, failure('ENOSPC'))
  await new Promise(setImmediate)
  expect(application.messages).toEqual([])
  mainWindow.emit('didFinishLoad')
  await telling
  expect(application.messages).toHaveLength(1)
})

test('a start that fails altogether is explained in a window with a data folder of its own', async () => {
  const application = new TestApplication()
  const folders: string[] = []
  const { message } = application.dialogs
  application.dialogs.message = (...shown) => {
    folders.push(application.userDataPath)
    expect(existsSync(application.userDataPath)).toBe(true)
    return message(...shown)
  }
  await tellOfFailedStart(application.asApplication, failure('EROFS'))
  expect(application.messages).toMatchObject([
    { message: expect.stringMatching(/：\n\/data$/), detail: expect.stringContaining('没有权限') },
  ])
  expect(folders).not.toEqual(['/data'])
  expect(existsSync(folders[0]!)).toBe(false)
})
