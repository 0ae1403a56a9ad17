import { existsSync } from 'node:fs'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { AppError } from '../../common/app-error'
import { startOptions } from '../../runtime/start-variables.mjs'
import { log } from '../base/log'
import { extractJson, extractText, type ToolResult } from './publish-server'

/** The longest delay that a timer accepts. The protocol's client would otherwise cancel every call after 60 s. */
const NO_TIMEOUT_MS = 2 ** 31 - 1

/** An unused server would only occupy memory. Starting it again takes a quarter of a second. */
const IDLE_LIMIT_MS = 30_000

/** Runs the publishing server as a child process while it is used. Each call starts it if it is not running. */
export class PublishMcpClient {
  readonly #entry: string
  readonly #idleLimitMs: number
  #connection?: Promise<Client>
  #client?: Client
  #callCount = 0
  #idleTimer?: NodeJS.Timeout

  constructor(entry: string, idleLimitMs = IDLE_LIMIT_MS) {
    this.#entry = entry
    this.#idleLimitMs = idleLimitMs
  }

  async start() {
    await this.#connect()
  }

  /** Returns the tool's parsed result. The caller sets the timeout. */
  async callTool(name: string, args: Record<string, unknown>): Promise<unknown> {
    clearTimeout(this.#idleTimer)
    this.#callCount++
    try {
      return await this.#call(name, args)
    } finally {
      if (!--this.#callCount) this.#idleTimer = setTimeout(() => void this.stop(), this.#idleLimitMs).unref()
    }
  }

  async #call(name: string, args: Record<string, unknown>): Promise<unknown> {
    const client = await this.#connect()
    const result = await client
      .callTool({ name, arguments: args }, undefined, { timeout: NO_TIMEOUT_MS })
      .catch(cause => {
        if (client.transport) throw cause
        throw new AppError(
          'service_unavailable',
          '投放子进程已退出，重试前请先在平台上确认文章是否已发出',
          undefined,
          { cause },
        )
      })
    if (result.isError)
      throw new AppError('external_api_error', `投放子进程返回错误: ${extractText(result as ToolResult)}`)
    return extractJson(result as ToolResult)
  }

  async stop() {
    clearTimeout(this.#idleTimer)
    const client = this.#client
    this.#forget()
    await client?.close().catch(error => log.warn('[publish-mcp] error closing client:', error))
    log.info('[publish-mcp] client stopped')
  }

  #connect() {
    if (this.#connection) return this.#connection
    const isCurrent = () => this.#connection === connection
    const connection: Promise<Client> = this.#startChild(isCurrent).catch(error => {
      if (isCurrent()) this.#forget()
      throw error
    })
    this.#connection = connection
    return connection
  }

  /** `isCurrent` returns false once `stop` has been called. */
  async #startChild(isCurrent: () => boolean) {
    if (!existsSync(this.#entry))
      throw new AppError('service_unavailable', `投放子进程入口文件不存在: ${this.#entry}，请先构建投放服务`)
    // Loaded here to keep the library out of the application's start.
    const [{ Client }, { PublishTransport }] = await Promise.all([
      import('@modelcontextprotocol/sdk/client/index.js'),
      import('./publish-transport'),
    ])
    if (!isCurrent()) throw new AppError('service_unavailable', '投放子进程未就绪')

    const client = new Client({ name: 'velmora-publish', version: '1.0.0' }, { capabilities: {} })
    client.onerror = error => isCurrent() && log.error('[publish-mcp] transport error:', error)
    client.onclose = () => {
      if (!isCurrent()) return
      log.warn('[publish-mcp] subprocess closed, will restart on next call')
      this.#forget()
    }
    this.#client = client
    const env = process.env as Record<string, string>
    const args = [...startOptions, this.#entry]
    await client.connect(new PublishTransport({ command: process.execPath, args, env }))
    log.info('[publish-mcp] client connected')
    return client
  }

  #forget() {
    this.#connection = undefined
    this.#client = undefined
  }
}
