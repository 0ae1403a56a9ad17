import type { ProtocolEvent, TransportCall } from '../../../common/agent/protocol'
import { fakeMain } from '../../testing-bridge'
import type { ChatMessage } from '../message'

/** Stands in for the agent's worker behind the fake bridge. A test replaces `methods` and emits events itself. */
export function fakeWorker(saved: ChatMessage[] = []) {
  const stateOf = (messages: ChatMessage[]) => ({ values: { messages }, tasks: [] as unknown[] })
  let subscriptions = 0
  const methods: Record<string, (call: TransportCall & { params: any; payload: any }) => unknown> = {
    'subscription.subscribe': () => ({ subscription_id: `sub-${++subscriptions}` }),
    'subscription.reconnect': () => ({}),
    'state.get': () => stateOf(saved),
    'run.start': () => ({ runId: 'run' }),
  }
  fakeMain.handle({
    'agent-transport:open-stream': ({ streamId }) => ({ streamId }),
    'agent-transport:request': call => methods[call.type!]({ params: {}, payload: {}, ...call }),
    'agent-transport:unsubscribe-stream': () => {},
    'agent-transport:cancel-run': () => {},
    'agent-transport:restart-if-broken': () => {},
    'browser:close': () => {},
  })

  const streamIds = () => fakeMain.calls('agent-transport:open-stream').map(call => call.streamId)
  function emit(
    method: ProtocolEvent['method'],
    data: unknown,
    { namespace = [] as string[], streamId = streamIds().at(-1)! } = {},
  ) {
    const chunk: ProtocolEvent = { type: 'event', method, params: { namespace, timestamp: 1000, data } }
    fakeMain.send('agent-transport:stream-chunk', { type: 'TransportStreamChunk', streamId, chunk })
  }

  return {
    methods,
    stateOf,
    streamIds,
    emit,
    calls: (type: string): any[] =>
      fakeMain.calls('agent-transport:request').filter(call => call.type === type),
    /** Starts a message and streams its text. */
    write(id: string, pieces: string[], namespace = ['model_request:1']) {
      emit('messages', { event: 'message-start', id, role: 'assistant' }, { namespace })
      for (const text of pieces)
        emit('messages', { event: 'content-block-delta', delta: { type: 'text-delta', text } }, { namespace })
    },
  }
}
