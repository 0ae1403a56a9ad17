// A call of a tool is stored before it runs, and the library gives it the agent's whole state as its argument. Each
// call would thus store the whole conversation once more, so the messages are left out and put back on reading.
import type { BaseMessage } from '@langchain/core/messages'
import { DeltaChannel, messagesDeltaReducer } from '@langchain/langgraph'
import {
  type Checkpoint,
  type CheckpointTuple,
  type DeltaChannelHistory,
  type PendingWrite,
  TASKS,
} from '@langchain/langgraph-checkpoint'

interface PendingCall {
  args?: { messages?: unknown }
}

const withoutMessages = (call: PendingCall): PendingCall =>
  call.args?.messages ? { ...call, args: { ...call.args, messages: null } } : call

export function omitMessagesFromCalls({ channel_values, ...checkpoint }: Checkpoint): Checkpoint {
  const calls = channel_values[TASKS] as PendingCall[] | undefined
  const values = calls ? { ...channel_values, [TASKS]: calls.map(withoutMessages) } : channel_values
  return { ...checkpoint, channel_values: values }
}

export const omitMessagesFromCallWrites = (writes: PendingWrite[]) =>
  writes.map(
    ([channel, value]): PendingWrite => [
      channel,
      channel === TASKS ? withoutMessages(value as PendingCall) : value,
    ],
  )

/** `readHistory` returns what the message list of the checkpoint is rebuilt from if the checkpoint does not hold it. */
export async function restoreMessagesOfCalls(
  { checkpoint, pendingWrites = [] }: CheckpointTuple,
  readHistory: () => Promise<DeltaChannelHistory>,
) {
  const { [TASKS]: nextCalls = [], ...values } = checkpoint.channel_values
  const writesTo = (name: string) => pendingWrites.filter(([, channel]) => channel === name)
  const calls = [
    ...(nextCalls as PendingCall[]).map(call => ({ call, caller: '' })),
    ...writesTo(TASKS).map(([caller, , call]) => ({ call: call as PendingCall, caller })),
  ].filter(({ call }) => call.args?.messages === null)
  if (calls.length === 0) return

  const { seed, writes } = 'messages' in values ? { seed: values.messages, writes: [] } : await readHistory()
  for (const { call, caller } of calls) {
    const messages = new DeltaChannel(messagesDeltaReducer).fromCheckpoint(seed as BaseMessage[])
    messages.replayWrites([...writes, ...writesTo('messages').filter(([task]) => task === caller)])
    call.args!.messages = messages.get()
  }
}
