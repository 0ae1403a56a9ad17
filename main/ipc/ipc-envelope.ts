import type { z } from 'zod'
import { AppError } from '../../common/app-error'
import type { IpcError, IpcResult } from '../../common/ipc/request'
import { fieldsOf } from '../../common/unknown-values'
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
    const issues = failure.issues.map(issue => ({
      path: issue.path.join('.'),
      message: describeIssue(issue),
    }))
    return { code: 'validation', message: issues[0]?.message ?? '参数验证失败', details: { issues } }
  }
  log.error(`[ipc-wrapper] Unhandled error on channel "${channel}":`, failure)
  if (isRefusedFile(failure))
    return {
      code: 'io_error',
      message: '文件写入权限不足，请检查保存路径权限',
      details: { type: 'permission_denied' },
    }
  return { code: 'internal', message: 'Internal error' }
}

/** A program that may not be started has the same code, but no file is to be written then. */
function isRefusedFile(failure: unknown) {
  const { code, path, spawnargs } = fieldsOf(failure)
  return Boolean(path) && !spawnargs && ['EACCES', 'EPERM', 'EROFS'].includes(String(code))
}

const fieldNames = new Map<unknown, string>([
  ['name', '名称'],
  ['title', '标题'],
  ['description', '描述'],
  ['prompt', '提示词'],
  ['industry', '行业'],
  ['website_urls', '网址'],
  ['website_url', '网址'],
  ['question_content', '问题'],
  ['aliases', '别名'],
  ['keywords', '关键词'],
])

/** The window shows this text. Issues for which the schema has no words of its own are worded here. */
function describeIssue(issue: z.core.$ZodIssue) {
  const field = issue.path.findLast(part => typeof part === 'string')
  const name = fieldNames.get(field) ?? '内容'
  if (issue.code === 'too_big' && issue.message.startsWith('Too big'))
    return issue.origin === 'string'
      ? `${name}太长，最多 ${issue.maximum} 个字`
      : `${name}不能超过 ${issue.maximum}${issue.origin === 'array' ? ' 项' : ''}`
  if (issue.code === 'too_small' && issue.message.startsWith('Too small'))
    return issue.origin === 'string' ? `请填写${name}` : `${name}不能小于 ${issue.minimum}`
  return issue.message
}

/** Checks the name instead of the class, because other packages bundle their own copies of the schema library. */
const isSchemaFailure = (failure: unknown): failure is z.ZodError =>
  failure instanceof Error && failure.name === 'ZodError' && Array.isArray((failure as z.ZodError).issues)
