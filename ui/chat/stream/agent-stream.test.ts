// @vitest-environment jsdom
import { act, cleanup, renderHook, waitFor } from '@testing-library/react'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import { fakeMain } from '../../testing-bridge'
import type { ChatMessage } from '../message'
import { fakeWorker } from './testing-worker'
import { ThrottledStore } from './throttled-store'

const { useAgentStream } = await import('./use-agent-stream')

afterEach(cleanup)

const thread = { threadId: 't1', brandId: 'b1', accountId: 'a1' }
const message = (id: string, type: ChatMessage['type'], content = id): ChatMessage => ({ id, type, content })

async function open(worker: ReturnType<typeof fakeWorker>) {
  const hook = renderHook(useAgentStream, { initialProps: thread, reactStrictMode: true })
  const state = () => hook.result.current.state
  const actions = () => hook.result.current.actions
  expect(state()).toMatchObject({ isThreadLoading: true, messages: [] })
  await waitFor(() => expect(state().isThreadLoading).toBe(false))
  return {
    ...hook,
    state,
    actions,
    shows: (...texts: string[]) => waitFor(() => expect(state().messages.map(m => m.content)).toEqual(texts)),
    /** Sends a message and waits until the worker has it. */
    async send(...args: Parameters<ReturnType<typeof actions>['send']>) {
      const count = worker.calls('run.start').length
      const result = actions().send(...args)
      await waitFor(() => expect(worker.calls('run.start')).toHaveLength(count + 1))
      return { result, sent: worker.calls('run.start').at(-1).params.input.messages[0] as ChatMessage }
    },
  }
}

test('a run streams its answer, which the saved state then replaces', async () => {
  const worker = fakeWorker([message('old', 'ai')])
  const chat = await open(worker)
  const [old] = chat.state().messages
  const { result, sent } = await chat.send('问', { source_id: 's', brand_id: 'other' }, 'r1')
  expect(worker.calls('run.start')[0].params.config).toEqual({
    configurable: { source_id: 's', run_id: 'r1', brand_id: 'b1', thread_id: 't1' },
  })

  worker.write('answer', ['一', '二'])
  worker.emit('tools', { event: 'tool-started', tool_call_id: 'c1', tool_name: 'ls' })
  await chat.shows('old', '问', '一二')
  expect(chat.state().isLoading).toBe(true)

  const content = [{ type: 'reasoning', reasoning: '想' }]
  worker.emit('values', { messages: [message('old', 'ai'), sent, { id: 'answer', type: 'ai', content }] })
  worker.emit('values', { messages: [{ id: 'old' }, { id: sent.id }, { id: 'answer' }] })
  worker.emit('lifecycle', { event: 'completed' })
  expect(await result).toBe(true)
  await waitFor(() => expect(chat.state().isLoading).toBe(false))
  expect(chat.state().messages[0]).toBe(old)
  expect(chat.state().messages[2]).toMatchObject({
    content,
    additional_kwargs: { timestamp: 1000, reasoning_content: '想' },
  })
  expect(fakeMain.calls('browser:close')).toEqual([{ preserveIfUserControl: true }])

  // Loading the page again keeps the time of an answer.
  vi.resetModules()
  const { messageTimeCache } = await import('../message-time-cache')
  expect(messageTimeCache.get('answer')).toBe(1000)
})

test('a thread whose messages cannot be read says so and loads them again', async () => {
  const worker = fakeWorker([message('old', 'ai')])
  const read = worker.methods['state.get']
  worker.methods['state.get'] = () => Promise.reject(new AppError('max_workers_reached', ''))
  const chat = await open(worker)
  expect(chat.state()).toMatchObject({ isUnreadable: true, isAwaitingReply: false, messages: [] })

  worker.methods['state.get'] = read
  await act(() => chat.actions().retry())
  await chat.shows('old')
  expect(chat.state().isUnreadable).toBe(false)
  expect(fakeMain.calls('agent-transport:restart-if-broken')).toEqual([{ brandId: 'b1', accountId: 'a1' }])
})

test('an answer that arrives while the saved state is read is not replaced by that older state', async () => {
  const worker = fakeWorker()
  const [question, reply] = [message('问', 'human'), message('答', 'ai')]
  worker.methods['state.get'] = () => {
    worker.emit('values', { messages: [question, reply] })
    return worker.stateOf([question])
  }
  await (await open(worker)).shows('问', '答')
})

test('a run that was started elsewhere shows, without counting as loading', async () => {
  const worker = fakeWorker()
  const chat = await open(worker)
  worker.emit('lifecycle', { event: 'started' })
  worker.write('answer', ['定时'])
  await chat.shows('定时')
  expect(chat.state()).toMatchObject({ isLoading: false, isStreaming: true })
  act(() => worker.emit('lifecycle', { event: 'completed' }))
  expect(chat.state().isStreaming).toBe(false)
  expect(fakeMain.calls('browser:close')).toEqual([])

  worker.write('next', ['又一次'])
  await waitFor(() => expect(chat.state().isStreaming).toBe(true))
  act(() => chat.actions().stop())
  expect([chat.state().isStreaming, fakeMain.calls('agent-transport:cancel-run')]).toEqual([false, [thread]])
})

test('a silent run that began before the page was loaded shows until it ends', async () => {
  const worker = fakeWorker()
  worker.methods['state.get'] = () => ({ ...worker.stateOf([message('问', 'human')]), isRunning: true })
  const chat = await open(worker)
  expect(chat.state().isStreaming).toBe(true)
  act(() => worker.emit('lifecycle', { event: 'completed' }))
  expect(chat.state().isStreaming).toBe(false)
})

test('another thread or account gets its own stream, and late events of the old one are dropped', async () => {
  const worker = fakeWorker()
  const chat = await open(worker)
  const { send } = chat.actions()
  const oldStream = worker.streamIds().at(-1)
  let finishOpening = () => {}
  const opening = new Promise<void>(resolve => (finishOpening = resolve))
  fakeMain.handle({ 'agent-transport:open-stream': ({ streamId }) => opening.then(() => ({ streamId })) })

  chat.rerender({ ...thread, threadId: 't2' })
  await waitFor(() => expect(worker.streamIds()).toHaveLength(2))
  chat.rerender({ ...thread, threadId: 't2', accountId: 'a2' })
  await waitFor(() => expect(worker.streamIds()).toHaveLength(3))
  worker.emit('values', { messages: [message('late', 'ai')] }, { streamId: oldStream })
  finishOpening()
  void send('新')
  await waitFor(() => expect(worker.calls('run.start')).toMatchObject([{ threadId: 't2', accountId: 'a2' }]))
  await chat.shows('新')
  const released = fakeMain.calls('agent-transport:unsubscribe-stream').map(call => call.streamId)
  expect(released).toEqual(worker.streamIds().slice(0, 2))
})

test('a refused message stays with its error until a later one is saved', async () => {
  const worker = fakeWorker()
  const chat = await open(worker)
  worker.methods['run.start'] = () => Promise.reject(new AppError('runtime_not_ready', '未就绪'))
  expect(await (await chat.send('第一次')).result).toBe(false)
  await waitFor(() =>
    expect(chat.state()).toMatchObject({ isLoading: false, error: { code: 'runtime_not_ready' } }),
  )
  await chat.shows('第一次')

  worker.methods['run.start'] = () => ({})
  const { sent } = await chat.send('第二次')
  worker.emit('values', { messages: [sent] })
  await chat.shows('第二次')
  expect(chat.state().error).toBeUndefined()
})

test.each([true, false])('a failed run tells whether its message was saved: %s', async isSaved => {
  const saved: ChatMessage[] = []
  const worker = fakeWorker(saved)
  const { result, sent } = await (await open(worker)).send('问')
  if (isSaved) saved.push(sent)
  worker.emit('lifecycle', { event: 'failed', error: 'database or disk is full' })
  expect(await result).toBe(isSaved)
})

test('stopping keeps the text, and the late end of that run does not end the next one', async () => {
  const worker = fakeWorker()
  const chat = await open(worker)
  await chat.send('问')
  worker.write('answer', ['一半'])
  worker.emit('tools', { event: 'tool-started', tool_call_id: 'c1', tool_name: 'ls' })
  act(() => chat.actions().stop())
  expect(chat.state()).toMatchObject({ isLoading: false, toolCalls: [] })
  expect(fakeMain.calls('agent-transport:cancel-run')).toEqual([thread])

  worker.methods['run.start'] = () => worker.emit('lifecycle', { event: 'completed' })
  await chat.send('再问')
  await chat.shows('问', '一半', '再问')
  expect(chat.state().isLoading).toBe(true)
})

test('a stop before the worker has the message keeps the run from starting', async () => {
  const worker = fakeWorker()
  const chat = await open(worker)
  worker.methods['subscription.reconnect'] = () => chat.actions().stop()
  expect(await act(() => chat.actions().send('问'))).toBe(false)
  expect([worker.calls('run.start'), chat.state().messages]).toEqual([[], []])
})

test('after a restart of the worker, the subscriptions are restored once and the state is read again', async () => {
  const worker = fakeWorker()
  const chat = await open(worker)
  worker.methods['state.get'] = () => {
    worker.emit('values', { messages: [message('saved', 'ai'), message('问', 'human')] })
    return worker.stateOf([message('saved', 'ai')])
  }
  const restart = (brandId: string) =>
    fakeMain.send('agent:app-event', { type: 'RuntimeRestarted', reason: 'worker_restarted', brandId })
  restart('another brand')
  await act(() => Promise.resolve())
  expect(worker.calls('subscription.reconnect')).toEqual([])
  restart('b1')
  restart('b1')
  await chat.shows('saved')
  expect(worker.calls('subscription.reconnect').map(call => call.params.subscriptions)).toMatchObject([
    [{ subscriptionId: 'sub-1' }, { subscriptionId: 'sub-2', channels: ['values'] }],
  ])
  // The next step of a run that had begun before the state was read only names the messages.
  worker.emit('values', { messages: [{ id: 'saved' }, { id: '问' }] })
  await chat.shows('saved', '问')
})

test('what a sub-agent writes goes to its own entry', async () => {
  const worker = fakeWorker()
  const chat = await open(worker)
  const task = (id: string, data: object) =>
    worker.emit('tools', { tool_call_id: id, tool_name: 'task', ...data }, { namespace: [`tools:in-${id}`] })
  for (const id of ['a', 'b']) task(id, { event: 'tool-started', input: `{"description":"任务 ${id}"}` })
  worker.write('inner', ['进行中'], ['tools:in-b', 'model_request:2'])
  task('a', { event: 'tool-error', message: '坏了' })
  await waitFor(() =>
    expect(Object.fromEntries(chat.state().subagents)).toMatchObject({
      a: { status: 'error', error: '坏了', taskInput: '任务 a' },
      b: { status: 'running', output: [{}, { text: '进行中' }] },
    }),
  )
  expect(chat.state().messages).toEqual([])
})

test('a deletion removes one turn, and is reported as done only when the turn is gone', async () => {
  let saved = [message('q1', 'human'), message('a1', 'ai'), message('q2', 'human')]
  const shown = saved.toSpliced(2, 0, message('never-saved', 'ai'))
  const worker = fakeWorker(saved)
  const chat = await open(worker)
  const remove = (id: string) => chat.actions().deleteMessagesFrom(id, shown)
  expect(await remove('unknown')).toBe(false)

  worker.methods['state.update'] = () =>
    Promise.reject(new AppError('run_active', 'Thread has an active run'))
  await expect(remove('q1')).rejects.toMatchObject({ name: 'RendererAppError', code: 'run_active' })

  worker.methods['state.update'] = ({ payload }) => {
    const ids: string[] = payload.values.messages.map((entry: ChatMessage) => entry.id)
    if (ids.includes('never-saved')) throw new AppError('state_update_failed', "an ID that doesn't exist")
    saved = saved.filter(({ id }) => !ids.includes(id!))
    return worker.stateOf(saved)
  }
  expect(await remove('q1')).toBe(true)
  await chat.shows('q2')

  worker.methods['state.update'] = () => worker.stateOf(saved)
  expect(await remove('q2')).toBe(false)
})

test('an interrupt is pending again when its response fails', async () => {
  const worker = fakeWorker()
  worker.methods['state.get'] = () => ({ values: {}, tasks: [{ interrupts: [{ id: 'i1', value: {} }] }] })
  worker.methods['input.respond'] = () => Promise.reject(new AppError('resume_failed', '失败'))
  const chat = await open(worker)
  const target = { interruptId: 'i1', namespace: [] }
  await act(() => expect(chat.actions().respond('yes', target)).rejects.toThrow('失败'))
  expect(chat.state().interrupt?.id).toBe('i1')

  worker.methods['input.respond'] = () => worker.emit('lifecycle', { event: 'completed' })
  await act(() => chat.actions().respond('yes', target))
  expect(chat.state()).toMatchObject({ interrupts: [], isLoading: false, error: undefined })
})

test("the agent's data changes reach the page", async () => {
  await open(fakeWorker())
  const domains: unknown[] = []
  window.addEventListener('sync-domain-data', event => domains.push((event as CustomEvent).detail.domain))
  fakeMain.send('agent:app-event', { type: 'DomainDataSynced', domain: 'cron_tasks' })
  expect(domains).toEqual(['cron_tasks'])
})

test('the display changes once per interval, and not while the page is hidden', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let value = 0
  const store = new ThrottledStore(() => value)
  const changeAndWait = (ms: number) => {
    value++
    store.publishSoon()
    vi.advanceTimersByTime(ms)
    return store.getSnapshot()
  }
  expect([changeAndWait(20), changeAndWait(39), changeAndWait(1)]).toEqual([1, 1, 3])

  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  expect(changeAndWait(500)).toBe(3)
  hidden.mockRestore()
  document.dispatchEvent(new Event('visibilitychange'))
  expect(store.getSnapshot()).toBe(4)

  // Changes that arrive together after a pause are shown together.
  vi.advanceTimersByTime(500)
  store.publishSoon()
  expect(changeAndWait(0)).toBe(5)
})
