import { join } from 'node:path'
import type { BaseMessage } from '@langchain/core/messages'
import {
  Command,
  DeltaValue,
  interrupt,
  MessagesAnnotation,
  MessagesDeltaValue,
  Send,
  START,
  StateGraph,
  StateSchema,
} from '@langchain/langgraph'
import { BaseCheckpointSaver } from '@langchain/langgraph-checkpoint'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test } from 'vitest'
import { z } from 'zod'
import { temporaryFolder } from '../../service/testing'
import { initializePersistence } from './persistence'

function open(folder = join(temporaryFolder(), 'new')) {
  const paths = { checkpointerDbPath: join(folder, 'checkpointer.db'), storeDbPath: join(folder, 'store.db') }
  const persistence = initializePersistence(paths)
  onTestFinished(persistence.close)
  return { ...persistence, folder }
}

test("the checkpointer returns the same history as the library's own walk, across snapshots", async () => {
  const { checkpointer } = open()
  const items = new DeltaValue(
    z.array(z.string()).default(() => []),
    {
      reducer: (list: string[], writes: string[][]) => [...list, ...writes.flat()],
      snapshotFrequency: 5,
    },
  )
  const builder = new StateGraph(new StateSchema({ items }))
  for (const name of ['a', 'b', 'c']) builder.addNode(name, () => ({ items: [name] })).addEdge(START, name)
  const graph = builder.compile({ checkpointer })
  for (let turn = 0; turn < 8; turn++)
    for (const thread_id of ['one', 'other'])
      await graph.invoke({ items: [thread_id] }, { configurable: { thread_id } })

  const seeds = new Set<boolean>()
  for await (const { config } of checkpointer.list({ configurable: { thread_id: 'one' } })) {
    const request = { config, channels: ['items'] }
    const history = await checkpointer.getDeltaChannelHistory(request)
    expect(history).toEqual(
      await BaseCheckpointSaver.prototype.getDeltaChannelHistory.call(checkpointer, request),
    )
    seeds.add('seed' in history.items)
  }
  expect(seeds).toEqual(new Set([true, false]))
})

test.each([
  ['waits for an answer', ''],
  [
    'was never checkpointed',
    `DELETE FROM checkpoints
     WHERE checkpoint_id >= (SELECT max(checkpoint_id) FROM checkpoints WHERE checkpoint_ns = '')`,
  ],
])('after a restart, a sub-agent whose call %s goes on from where it was', async (_name, crash) => {
  const steps: string[] = []
  const textsOf = (messages: BaseMessage[]) => messages.map(({ text }) => text).join()
  const say = (id: string, content: string) => ({ messages: [{ type: 'ai', id, content }] })
  const subAgent = new StateGraph(MessagesAnnotation)
    .addNode('look', () => {
      steps.push('look')
      return say('look', 'a look')
    })
    .addNode('ask', () => say('ask', interrupt('may I?')))
    .addEdge(START, 'look')
    .addEdge('look', 'ask')
    .compile()
  const openAgent = (folder?: string) => {
    const { checkpointer, ...persistence } = open(folder)
    const agent = new StateGraph(new StateSchema({ messages: MessagesDeltaValue }))
      .addNode('model', () => say('call', 'a call'))
      .addNode('tools', ({ messages }) => {
        steps.push(textsOf(messages))
        return subAgent.invoke({ messages })
      })
      .addEdge(START, 'model')
      .addConditionalEdges('model', state => [new Send('tools', state)], ['tools'])
      .compile({ checkpointer })
    return { ...persistence, agent }
  }
  const thread = { configurable: { thread_id: 'one' } }
  const first = openAgent()
  await first.agent.invoke({ messages: [{ type: 'human', id: 'prompt', content: 'a prompt' }] }, thread)
  first.close()
  const db = new Database(join(first.folder, 'checkpointer.db'))
  db.exec(crash)
  db.close()

  const second = openAgent(first.folder)
  if (crash) await second.agent.invoke(null, thread)
  const { messages } = await second.agent.invoke(new Command({ resume: 'yes' }), thread)
  expect(textsOf(messages)).toBe('a prompt,a call,a look,yes')
  const call = 'a prompt,a call'
  expect(steps).toEqual([call, 'look', ...(crash ? [call, 'look'] : []), call])
})

test('the store keeps, finds, lists and deletes items', async () => {
  const first = open()
  await first.store.put(['a', 'b'], 'k', { status: 'old' })
  await first.store.put(['a', 'b'], 'k', { status: 'done' })
  await first.store.put(['a', 'c'], 'k', { status: 'new' })
  await first.store.put(['d'], 'k', { status: 'done' })
  first.close()

  const { store } = open(first.folder)
  const item = await store.get(['a', 'b'], 'k')
  expect(item?.value).toEqual({ status: 'done' })
  expect(Math.abs(item!.updatedAt.getTime() - Date.now())).toBeLessThan(60_000)
  expect(await store.search(['a'])).toHaveLength(2)
  expect(await store.search(['a'], { filter: { status: 'done' } })).toEqual([item])
  expect(await store.search(['a'], { filter: { "x') OR 1 --": '' } })).toEqual([])
  expect(await store.listNamespaces({ maxDepth: 1 })).toEqual([['a'], ['d']])
  expect(await store.listNamespaces({ prefix: ['a', '*'], offset: 1 })).toEqual([['a', 'c']])
  expect(await store.listNamespaces({ suffix: ['b'] })).toEqual([['a', 'b']])
  await store.delete(['a', 'b'], 'k')
  expect(await store.get(['a', 'b'], 'k')).toBeNull()
})
