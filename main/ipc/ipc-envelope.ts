import type { z } from 'zod'
import { AppError } from '../../common/app-error'
import type { IpcError, IpcResult } from '../../common/ipc/request'
import { isDiskFull } from '../base/disk-full'
import { log } from '../base/log'

/** Runs a handler and wraps its result or error in the reply envelope. Never rejects. */
export async function runInEnvelope<T>(channel: string, run: () => T | Promise<T>): Promise<IpcResult<T>> {
  try {
    return { data: await run() }
  } catch (failure) {
    try {
      inspectFailure(failure)
    } catch {}
    return { error: describeFailure(channel, failure) }
  }
}

let inspectFailure: (failure: unknown) => void = () => {}

/** Sets a callback that sees the error of every failed request before the reply is sent. */
export function inspectFailuresWith(inspect: typeof inspectFailure) {
  inspectFailure = inspect
}

function describeFailure(channel: string, failure: unknown): IpcError {
  if (isDiskFull(failure)) {
    log.error(`[ipc-wrapper] The disk is full, on channel "${channel}":`, failure)
    return { code: 'disk_full', message: '磁盘空间不足' }
  }
  if (failure instanceof AppError)
    return { code: failure.code, message: failure.message, details: failure.details }
  if (isSchemaFailure(failure)) {
    log.warn(`[ipc-wrapper] Validation error on channel "${channel}":`, failure.issues)
    const issues = failure.issues.map(({ path, message }) => ({ path: path.join('.'), message }))
    return { code: 'validation', message: issues[0]?.message ?? '参数验证失败', details: { issues } }
  }
  log.error(`[ipc-wrapper] Unhandled error on channel "${channel}":`, failure)
  return { code: 'internal', message: 'Internal error' }
}

/** Checks the name instead of the class, because other packages bundle their own copies of the schema library. */
const isSchemaFailure = (failure: unknown): failure is z.ZodError =>
  failure instanceof Error && failure.name === 'ZodError' && Array.isArray((failure as z.ZodError).issues)
