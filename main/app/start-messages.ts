// Dialogs that tell the user about problems during start-up and with the backup.

import { existsSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import type { ServiceRecovery } from '../../common/local-service'
import { APP_NAME, setting } from '../../common/settings'
import { fieldsOf } from '../../common/unknown-values'
import type { Application, Dialogs } from '../../runtime/types'
import { isDiskFull } from '../base/disk-full'
import { getDatabasePath } from '../base/user-data'
import type { Services } from './services'

/** The first pattern that matches the code of the error, or of one of its causes, counts. */
const adviceByCode = [
  [
    /^(EACCES|EPERM|EROFS|SQLITE_(READONLY|CANTOPEN|PERM))/,
    '没有权限读写数据文件。请在数据文件夹的属性中允许您的用户读取和写入，然后重新启动。',
  ],
  [/^SQLITE_(BUSY|LOCKED)/, '数据文件正被另一个程序占用。请关闭备份或同步软件，然后重新启动。'],
  [/^SQLITE_IOERR|^EIO/, '磁盘读写出错。请检查磁盘是否正常连接，然后重新启动。'],
] as const

function findAdvice(failure: unknown): string | undefined {
  if (!(failure instanceof Error)) return
  const { code = '' } = failure as NodeJS.ErrnoException
  return adviceByCode.find(([codes]) => codes.test(code))?.[1] ?? findAdvice(failure.cause)
}

function describe(failure: unknown) {
  if (isDiskFull(failure)) return '磁盘空间不足。请清理磁盘后重新启动，已保存的数据不受影响。'
  const damagedFiles = failure instanceof AppError && failure.details?.damagedFiles
  if (!Array.isArray(damagedFiles))
    return (
      findAdvice(failure) ?? `请重新启动。如果仍然失败，请向技术支持提供这条信息：\n${errorMessage(failure)}`
    )
  const advice =
    '数据库已损坏，且没有可用的备份。请退出应用，把下面的文件移到别处保存。重新启动后会新建一个空的数据库。'
  return [advice, ...damagedFiles].join('\n')
}

/** The window works without the database, but the user must be warned before losing any work. */
const tellOfDatabaseFailure = (services: Services, failure: unknown) =>
  tell(services, {
    kind: 'error',
    title: '数据库无法打开',
    message: '本次运行无法读取或保存品牌数据。请按下面的说明处理后重新启动。',
    detail: describe(failure),
  })

/** Changes made since the backup are lost, and only the user knows what they were. */
const tellOfRestoredDatabase = (services: Services, backupTime: Date) =>
  tell(services, {
    kind: 'warning',
    title: '数据已从备份恢复',
    message: `数据库文件已损坏或丢失，已换成 ${backupTime.toLocaleString('zh-CN')} 的备份。此后所做的更改可能需要重新录入。`,
    detail: describeDamagedFile(`${getDatabasePath(services.userDataDir)}.damaged`),
  })

const tellOfMissingUpdate = (services: Services) =>
  tell(services, {
    kind: 'warning',
    title: '更新没有安装',
    message:
      '应用所在的文件夹正被其他程序使用，或者不允许修改，所以打开的仍是原来的版本。请关闭正在使用这个文件夹的窗口和程序，然后重新更新。',
    detail: services.application.appPath,
  })

export const tellOfMissingBackup = (services: Services) =>
  tell(services, {
    kind: 'warning',
    title: '数据没有备份',
    message: '磁盘的剩余空间放不下数据库的备份。请清理磁盘，应用会在几小时后自动重试。',
  })

const describeDamagedFile = (path: string) => (existsSync(path) ? `原来的文件保留在：${path}` : undefined)

const recoveryMessages: Record<ServiceRecovery, string> = {
  restored: '账户数据文件已损坏或丢失，已从备份恢复。如果需要重新登录，请使用原来的账户名和密码。',
  reset: '账户数据文件已损坏，且没有可用的备份。请用原来的账户名重新创建账户，对话、品牌和资料都会保留。',
}

const tellOfServiceRecovery = (services: Services, recovery: ServiceRecovery) =>
  tell(services, { kind: 'warning', title: '账户数据已损坏', message: recoveryMessages[recovery] })

const tellOfMissingService = (services: Services) =>
  tell(services, {
    kind: 'error',
    title: '本地服务未能启动',
    message: '本次运行无法登录，也无法使用 Agent。请检查数据文件夹能否写入、磁盘空间是否充足，然后重新启动。',
    detail: services.userDataDir,
  })

/** Shows one message at a time, because a power failure can damage both databases. */
export async function tellOfStartProblems(services: Services, databaseFailure: unknown) {
  const { application, database } = services
  if (application.hasReplacementFailed) await tellOfMissingUpdate(services)
  if (databaseFailure) await tellOfDatabaseFailure(services, databaseFailure)
  else if (database.restoredFrom) await tellOfRestoredDatabase(services, database.restoredFrom)
  const recovery = await startOfService(services)
  if (recovery === 'failed') return databaseFailure ? undefined : tellOfMissingService(services)
  if (recovery) await tellOfServiceRecovery(services, recovery)
}

async function startOfService({ localService }: Services): Promise<ServiceRecovery | 'failed' | undefined> {
  if (localService) return localService.started.catch(() => 'failed' as const)
  return setting('serviceUrl') ? undefined : 'failed'
}

async function tell(
  { application, mainWindow }: Services,
  message: Omit<Parameters<Dialogs['message']>[1], 'buttons'>,
) {
  if (mainWindow?.isLoading)
    await new Promise(resolve => mainWindow.on('didFinishLoad', resolve as () => void))
  await application.dialogs.message(mainWindow, { ...message, buttons: ['知道了'] })
}

/**
 * Shows a dialog, since a user who starts from the desktop sees no terminal. The usual data folder may be the cause
 * of the failure, so the dialog needs a different one.
 */
export async function tellOfFailedStart(application: Application, failure: unknown) {
  const folder = application.userDataPath
  const temporaryFolder = await mkdtemp(join(tmpdir(), 'velmora-'))
  try {
    application.userDataPath = temporaryFolder
  } catch {
    // If the windows already work, they keep using the usual data folder.
  }
  await application.dialogs.message(undefined, {
    kind: 'error',
    title: `${APP_NAME} 无法启动`,
    ...(fieldsOf(failure).code === 'BROWSER_MISSING'
      ? { message: errorMessage(failure) }
      : {
          message: `请检查数据文件夹能否写入、磁盘空间是否充足，然后重新启动：\n${folder}`,
          detail: describe(failure),
        }),
    buttons: ['知道了'],
  })
  await rm(temporaryFolder, { recursive: true, force: true })
}
