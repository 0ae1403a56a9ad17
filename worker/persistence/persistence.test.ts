import { join } from 'node:path'
import { DeltaValue, START, StateGraph, StateSchema } from '@langchain/langgraph'
import { BaseCheckpointSaver } from '@langchain/langgraph-checkpoint'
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
