import { isPracticeBrand } from '../../common/practice'
import { RUN_PAUSE_HEADER } from '../../common/retry-delay'
import type { Authenticate } from '../accounts/api'
import { jsonBody, type Routes } from '../http/call'
import { practiceCompletion } from '../practice/practice-model'
import { agentAccess, type ChatEndpoint } from '../providers/access'
import { chatAddress, completionSchema } from '../providers/chat-completion'
import { ModelError, post, readReply } from '../providers/model-request'
import { OptionalFields } from '../providers/optional-fields'
import type { RequestQueues } from '../providers/request-queue'
import type { Brands } from '../records/brands'
import type { Manifest } from '../records/manifest'
import type { Settings } from '../settings'
import { type ChatRequest, chatRequestSchema, plainRequest } from './plain-request'
import { modelFailure, notConfigured } from './refusals'
import { relayStream, relayWhole } from './relay'
import { RunPatience } from './run-patience'
import { uniqueToolCallIds } from './tool-call-ids'

interface Dependencies {
  authenticate: Authenticate
  settings: Settings
  brands: Brands
  manifest: Manifest
  queues: RequestQueues
  /** The address of the page where keys are entered. */
  keysUrl(): string
}

const ROUTE = 'POST /api/v1/llm/chat/completions'

/** The conversations that pass through the proxy carry screenshots. */
export const proxyBodyLimits = { [ROUTE]: 50 * 1024 * 1024 }

/** The model proxy: an OpenAI-compatible endpoint that forwards to the model that the user has set up. */
export function proxyRoutes({
  authenticate,
  settings,
  brands,
  manifest,
  queues,
  keysUrl,
}: Dependencies): Routes {
  const optionalFields = new OptionalFields()
  const patience = new RunPatience()

  async function forward(request: ChatRequest, endpoint: ChatEndpoint, signal: AbortSignal) {
    const callId = uniqueToolCallIds(request.messages)
    const target = { address: chatAddress(endpoint), key: endpoint.key, signal }
    const plain = plainRequest(request, endpoint)
    const sender = queues.openSender({ signal, isAgent: true })
    const response = await optionalFields.send(endpoint, plain, body =>
      sender.send(target, signal => post({ ...target, body, signal })),
    )
    // Some servers reply whole, or with an error and status 200, although a stream was requested.
    const isWhole = /application\/json|text\/html/.test(response.headers.get('content-type') ?? '')
    if (request.stream && !isWhole)
      return relayStream(response, endpoint.key, callId, Boolean(request.tools?.length))

    const completion = await readReply(response, target, completionSchema)
    const { tool_calls } = completion.choices[0].message
    for (const [position, call] of (tool_calls ?? []).entries()) call.id = callId(call.id, position)
    return relayWhole(completion, Boolean(request.stream))
  }

  function practise(request: ChatRequest, accountId: string) {
    const name = brands.findName(request.velmora_brand_id ?? '', accountId) ?? ''
    const isPractice = manifest.isPractising() && isPracticeBrand({ name })
    return isPractice ? practiceCompletion(request, keysUrl()) : undefined
  }

  return {
    [ROUTE]: authenticate(async (call, { account }) => {
      const request = jsonBody(call, chatRequestSchema)
      const { endpoint, problem } = agentAccess(settings.read())
      if (!endpoint) {
        const completion = !problem && practise(request, account.id)
        if (completion) return relayWhole(completion, Boolean(request.stream))
        throw notConfigured(keysUrl(), problem, manifest.isPractising())
      }
      const runId = request.velmora_run_id ?? ''
      try {
        const reply = await forward(request, endpoint, call.signal)
        patience.noteSuccess(runId)
        return reply
      } catch (error) {
        if (!(error instanceof ModelError)) throw error
        const reply = modelFailure(error, endpoint)
        const isScheduled = request.velmora_usage_source === 'scheduled_task'
        const mayWait = isScheduled && reply.status >= 500 && !error.isKeyRefused
        const seconds = mayWait && patience.pauseSeconds(runId)
        if (seconds) reply.headers[RUN_PAUSE_HEADER] = seconds
        return reply
      }
    }),
  }
}
