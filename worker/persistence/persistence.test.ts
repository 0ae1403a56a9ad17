import { join } from 'node:path'
import { Readable } from 'node:stream'
import { AIMessage, type BaseMessage, HumanMessage } from '@langchain/core/messages'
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
import { SqliteSaver } from '@langchain/langgraph-checkpoint-sqlite'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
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

const thread = { configurable: { thread_id: 'one' } }
const say = (content: string) => ({ messages: [new AIMessage(content)] })

/** An agent that calls one tool, which gets the whole state, as the tools of the brand agent do. */
const createAgent = (
  checkpointer: BaseCheckpointSaver,
  tool: (messages: BaseMessage[]) => Promise<{ messages: BaseMessage[] }>,
) =>
  new StateGraph(new StateSchema({ messages: MessagesDeltaValue }))
    .addNode('model', () => say('a call'))
    .addNode('tools', ({ messages }) => tool(messages))
    .addEdge(START, 'model')
    .addConditionalEdges('model', state => [new Send('tools', state)], ['tools'])
    .compile({ checkpointer })

test('a conversation goes on where it was after the clock was set back', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-01-05') })
  onTestFinished(() => void vi.useRealTimers())
  const agent = createAgent(open().checkpointer, async () => say('a result'))
  const ask = (content: string) => agent.invoke({ messages: [new HumanMessage(content)] }, thread)
  await ask('one')
  vi.setSystemTime(new Date('2026-12-27'))
  await ask('two')
  const { messages } = await ask('three')
  expect(messages.filter(HumanMessage.isInstance).map(({ text }) => text)).toEqual(['one', 'two', 'three'])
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
  const subAgent = new StateGraph(MessagesAnnotation)
    .addNode('look', () => {
      steps.push('look')
      return say('a look')
    })
    .addNode('ask', () => say(interrupt('may I?')))
    .addEdge(START, 'look')
    .addEdge('look', 'ask')
    .compile()
  const callSubAgent = (messages: BaseMessage[]) => {
    steps.push(textsOf(messages))
    return subAgent.invoke({ messages })
  }
  const first = open()
  await createAgent(first.checkpointer, callSubAgent).invoke(
    { messages: [new HumanMessage('a prompt')] },
    thread,
  )
  first.close()
  const db = new Database(join(first.folder, 'checkpointer.db'))
  db.exec(crash)
  db.close()

  const agent = createAgent(open(first.folder).checkpointer, callSubAgent)
  if (crash) await agent.invoke(null, thread)
  const { messages } = await agent.invoke(new Command({ resume: 'yes' }), thread)
  expect(textsOf(messages)).toBe('a prompt,a call,a look,yes')
  const call = 'a prompt,a call'
  expect(steps).toEqual([call, 'look', ...(crash ? [call, 'look'] : []), call])
})

test('a file of an earlier version shrinks and reads the same, and gives the space of deleted threads back', async () => {
  const folder = temporaryFolder()
  const file = new Database(join(folder, 'checkpointer.db'))
  onTestFinished(() => void file.close())
  const pageCount = () => file.pragma('page_count', { simple: true })
  const subAgent = new StateGraph(MessagesAnnotation)
    .addNode('look', () => say('a long page '.repeat(2000)))
    .addNode('answer', () => say('an answer'))
    .addEdge(START, 'look')
    .addEdge('look', 'answer')
    .compile()
  const readHistory = (checkpointer: BaseCheckpointSaver) =>
    Readable.from(createAgent(checkpointer, async () => say('')).getStateHistory(thread)).toArray()

  const earlier = new SqliteSaver(file)
  const agent = createAgent(earlier, messages => subAgent.invoke({ messages: messages.slice(-1) }))
  for (let turn = 0; turn < 15; turn++) await agent.invoke({ messages: [new HumanMessage('look')] }, thread)
  const history = await readHistory(earlier)
  expect(pageCount()).toBeGreaterThan(1500)

  const { checkpointer, close } = open(folder)
  await expect.poll(pageCount).toBeLessThan(350)
  expect(await readHistory(checkpointer)).toEqual(history)
  await checkpointer.deleteThread('one')
  close()
  open(folder)
  await expect.poll(pageCount).toBeLessThan(20)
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
