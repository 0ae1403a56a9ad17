import { ToolMessage } from '@langchain/core/messages'
import { type StructuredToolInterface, tool } from '@langchain/core/tools'
import type { z } from 'zod'
import type { TriggerSource } from '../../common/agent/protocol'
import { errorMessage } from '../../common/error-message'
import { type DomainRequests, extractBrandId, extractTriggerSource } from '../domain-requests'
import { getUsageContext } from '../usage-context'

/** What a tool knows about the run that calls it. */
interface ToolRun {
  brandId: string
  triggerSource: TriggerSource
  runId?: string
  /** Sends a request that is aborted in the main process when the run stops. */
  send: DomainRequests['send']
}

type ContentPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } }

interface ToolDefinition<Schema extends z.ZodObject> {
  name: string
  /** The model knows nothing about the tool except this text and the schema. */
  description: string
  schema: Schema
  call(args: z.output<Schema>, run: ToolRun): Promise<string | ContentPart[]>
  /** Returns what the model reads when the call fails. A tool never throws. */
  describeFailure(message: string): string
}

/** A failure that the model reads as it stands, without `describeFailure`. */
export class FailureReport extends Error {}

type ToolFactory = (domainRequests: DomainRequests) => StructuredToolInterface

export const defineTool =
  <Schema extends z.ZodObject>({ call, describeFailure, ...fields }: ToolDefinition<Schema>): ToolFactory =>
  domainRequests =>
    tool(async (args, config) => {
      const { thread_id: threadId, run_id: runId } = config.configurable ?? {}
      try {
        return await call(args as z.output<Schema>, {
          brandId: extractBrandId(config),
          triggerSource: extractTriggerSource(config),
          runId: getUsageContext()?.run_id ?? textOf(runId),
          send: (method, payload, options) =>
            domainRequests.send(method, payload, {
              threadId: textOf(threadId),
              signal: config.signal,
              ...options,
            }),
        })
      } catch (error) {
        const content = error instanceof FailureReport ? error.message : describeFailure(errorMessage(error))
        const id = config.toolCall?.id
        // The status makes the conversation show the step as failed.
        return id
          ? new ToolMessage({ tool_call_id: id, name: fields.name, status: 'error', content })
          : content
      }
    }, fields)

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined)
