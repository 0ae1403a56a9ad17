import { ToolMessage } from '@langchain/core/messages'
import { createMiddleware } from 'langchain'
import type { SendMessage } from '../../common/agent/messages'
import { errorMessage } from '../../common/error-message'
import { log } from '../log'
import { type Acquire, type Grant, LIMITS } from '../model/limiter'

const QUEUE_SECONDS = LIMITS.subAgentSlot.queueTimeoutMs / 1000

/** Holds one of the application's sub-agent slots for the duration of every "task" call. */
export const createSubAgentLimiterMiddleware = (acquireSlot: Acquire, sendMessage: SendMessage) =>
  createMiddleware({
    name: 'SubAgentLimiterMiddleware',
    wrapToolCall: async (request, handler) => {
      const { toolCall, runtime } = request
      if (toolCall.name !== 'task') return handler(request)
      const name = toolCall.args.subagent_type ?? 'default'
      const refuse = (reason: string) =>
        new ToolMessage({
          tool_call_id: toolCall.id ?? '',
          name: 'task',
          status: 'error',
          content: `Error: 子 Agent [${name}] ${reason}。主编排 Agent 请根据此状态自行决定是否重新调度或进行降级规划。`,
        })

      log.info(`[SubAgent Limiter] Requesting slot for sub-agent ${name}...`)
      let slot: Grant | undefined
      try {
        slot = await acquireSlot(runtime.signal)
      } catch (error) {
        runtime.signal?.throwIfAborted()
        const message = errorMessage(error)
        log.error(`[SubAgent Limiter] Failed to acquire sub-agent slot for ${name} due to error: ${message}`)
        return refuse(`启动失败（排队等待超时或通信异常：${message}）`)
      }
      if (!slot) {
        log.error(`[SubAgent Limiter] Failed to acquire sub-agent slot for ${name}.`)
        return refuse(`启动超时（排队等待了 ${QUEUE_SECONDS} 秒），当前系统并发队列已满`)
      }

      sendMessage({ type: 'RuntimeMetrics', payload: { type: 'subagent_queue_wait', ...slot.wait } })
      try {
        return await handler(request)
      } finally {
        await slot.release().then(
          () => log.info(`[SubAgent Limiter] Released slot for sub-agent ${name}.`),
          error =>
            log.error(
              `[SubAgent Limiter] Failed to release slot for sub-agent ${name}: ${errorMessage(error)}`,
            ),
        )
      }
    },
  })
