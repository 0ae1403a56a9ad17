import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { AppError } from '../../../common/app-error'
import type { RemoteParseStatus } from '../../../common/knowledge-records'

/** The client of the optional service that parses documents such as scanned PDFs. Nothing is retried. */
export class RemoteParserClient {
  readonly #baseUrl: string
  readonly #pollTimeoutMs: number
  readonly #pollIntervalMs: number

  constructor(settings: { baseUrl: string; pollTimeoutMs?: number; pollIntervalMs?: number }) {
    this.#baseUrl = `${settings.baseUrl.replace(/\/+$/, '')}/api/v1/remote`
    this.#pollTimeoutMs = settings.pollTimeoutMs ?? 60_000
    this.#pollIntervalMs = settings.pollIntervalMs ?? 2000
  }

  /** Returns the id of the task. */
  async upload(path: string, parseType = 'generic'): Promise<string> {
    const filePath = resolve(path)
    if (!existsSync(filePath)) throw new AppError('not_found', `File not found: ${filePath}`, { filePath })
    const body = new FormData()
    body.set('file', new Blob([await readFile(filePath)]), basename(filePath))
    body.set('parse_type', parseType)
    const reply = await fetch(`${this.#baseUrl}/upload`, { method: 'POST', body })
    const response = await readReply<{ task_id?: string }>(reply, 'Upload')
    if (!response?.data?.task_id)
      throw new AppError('parse_failed', 'Upload response missing task_id', { response })
    return response.data.task_id
  }

  /** Returns the task's final status. A task that failed is a result, not an error. */
  async poll(taskId: string): Promise<RemoteParseStatus> {
    const timeoutMs = this.#pollTimeoutMs
    const start = performance.now()
    while (performance.now() - start < timeoutMs) {
      const reply = await fetch(`${this.#baseUrl}/status/${encodeURIComponent(taskId)}`)
      if (reply.status === 404) throw new AppError('not_found', `Task not found: ${taskId}`, { taskId })
      const response = await readReply<RemoteParseStatus>(reply, 'Status check')
      if (!response?.data) throw new AppError('parse_failed', 'Status response missing data', { response })
      if (['completed', 'failed'].includes(response.data.status)) return response.data
      await delay(this.#pollIntervalMs)
    }
    throw new AppError('timeout', `Poll timeout after ${timeoutMs}ms for task ${taskId}`, {
      taskId,
      timeoutMs,
    })
  }

  async uploadAndWait(path: string, parseType?: string) {
    return this.poll(await this.upload(path, parseType))
  }
}

async function readReply<Data>(reply: Response, action: string) {
  if (reply.ok) return (await reply.json()) as { data?: Data } | null
  const { status } = reply
  const response = await reply.text()
  throw new AppError('parse_failed', `${action} failed (HTTP ${status}): ${response}`, { status, response })
}
