// The chat shows these messages as they stand, so each says what the user can do.

import { PRACTICE_BRAND } from '../../common/practice'
import { failure, type Reply, ServiceError } from '../http/call'
import type { ChatEndpoint } from '../providers/access'
import type { ModelError } from '../providers/model-request'

export function notConfigured(keysUrl: string, problem: string | undefined, canPractise: boolean) {
  const detail = { keys_url: keysUrl }
  if (problem)
    return new ServiceError(
      400,
      'LLM_SETTINGS_INVALID',
      `Agent 的模型设置有误：${problem}。设置文件的位置见 ${keysUrl}`,
      { detail },
    )
  const practice = canPractise
    ? `想先试一试，可以点击左上角的品牌名，新建一个名为「${PRACTICE_BRAND}」的练习品牌，它不需要密钥。`
    : ''
  const message = `还没有为 Agent 设置模型。请在 ${keysUrl} 填入任意一个 AI 平台的密钥。${practice}`
  return new ServiceError(400, 'LLM_NOT_CONFIGURED', message, { detail })
}

export function modelFailure(error: ModelError, { provider }: ChatEndpoint): Reply {
  const { reason, status, message } = error
  const name = provider ? `${provider.name} ` : '模型服务'
  const detail = { upstream_status: status ?? null, upstream_message: message }
  const fail = (as: number, code: string, text: string) =>
    failure(new ServiceError(as, code, text, { detail }))

  // A 401 would tell the application that the user is signed out of this service.
  if (error.isKeyRefused) {
    const remedy = provider ? '请重新填写' : '请检查设置文件里的 AGENT_KEY'
    return fail(502, 'LLM_KEY_REFUSED', `${name}拒绝了密钥（${message}）。${remedy}`)
  }
  if (status === 429)
    return fail(429, 'LLM_RATE_LIMITED', `${name}请求过于频繁或额度不足（${message}）。请稍后重试`)
  if (error.isContentRefused)
    return fail(
      400,
      'LLM_CONTENT_REFUSED',
      `${name}的内容审核拒绝了这次请求（${message}）。请换个说法再问，对话可以继续`,
    )
  if (reason === 'unreachable' || reason === 'time_out')
    return fail(502, 'LLM_UNREACHABLE', `${message}。请检查网络后重试`)
  if (reason === 'unfinished') return fail(502, 'LLM_UNREACHABLE', message)
  const remedy = status === 402 ? '请为该平台的账户充值' : '请重试；仍然失败时，请新建对话或更换模型'
  return fail(status ?? 502, 'LLM_FAILED', `${name}没有完成请求（${message}）。${remedy}`)
}
