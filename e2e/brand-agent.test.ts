/*
 * Takes one conversation through a stopped run, a killed worker and a restart of the application,
 * then compares the transcript with what should have survived. `openConversation` gathers the
 * stream's data in the page, `prompt` empties that list and starts a run, and `hear` polls it for
 * words. The model's turns are used up in order, so the prompts must match their sequence.
 */
import { readFileSync } from 'node:fs'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestModel, startTestService } from '../service/testing'
import { useDesktop } from './support/use-desktop'

declare global {
  var streamData: any[]
}

const slow = { timeout: 30_000 }
/**
 * Never settles, so a turn held by it lasts until its run is stopped or its worker killed.
 */
const forever = new Promise(() => {})
const desktop = useDesktop()

/** Drives one conversation through the page's bridge, as the chat does. */
async function openConversation(page: Page, worker: { accountId: string; brandId: string }) {
  const thread = { ...worker, threadId: 'thread', streamId: 'stream' }
  const call = (type: string, params?: unknown) =>
    page.evaluate(call => electronAgentTransport.request(call), { ...thread, type, params })
  await page.evaluate(thread => {
    globalThis.streamData = []
    electronAgentTransport.onStreamChunk(
      (_, message) => 'chunk' in message && streamData.push(message.chunk.params.data),
    )
    return electronAgentTransport.openStream(thread)
  }, thread)

  return {
    /** Sends the prompt and waits until the stream has carried the given words. */
    async prompt(input: string, words: string) {
      // Emptied first, or words from an earlier run, such as "completed", would end the wait at
      // once.
      await page.evaluate(() => streamData.splice(0))
      await call('subscription.reconnect', { subscriptions: [{ channels: ['messages', 'lifecycle'] }] })
      await call('run.start', { input })
      await this.hear(words)
    },
    // Searches the data as JSON text, so the words must arrive together in one item.
    hear: (words: string) =>
      expect.poll(() => page.evaluate(() => JSON.stringify(streamData)), slow).toContain(words),
    stop: () => page.evaluate(thread => electronAgentTransport.cancelRun(thread), thread),
    title: (content: string) =>
      page.evaluate(request => electronAgentTransport.generateTitle(request), {
        ...thread,
        content,
        runId: 'run',
      }),
    async transcript() {
      const { values } = Object(await call('state.get'))
      return values.messages.flatMap(({ type, content }: any) =>
        type === 'system' ? [] : [type === 'tool' ? type : content],
      )
    },
  }
}

test('a conversation survives a stop, a killed worker and a restart of the application', async () => {
  const write = { name: 'write_file', args: { file_path: '/knowledge/content/a.md', content: '# 文章' } }
  const model = await startTestModel([
    { text: '写到一半', holdUntil: forever },
    { text: '先存文件', toolCalls: [write] },
    { text: '来不及保存', holdUntil: forever },
    '都还在',
  ])
  const service = await startTestService({ settings: model.settings, pageOrigins: [PAGE_ORIGIN] })
  const account = await service.signUp('owner')
  const first = await desktop.open({ VELMORA_SERVICE_URL: service.url })
  const worker = await first.page.evaluate(async ({ accountId, access_token, refresh_token }) => {
    await electronAPI.auth.setSessionCredentials({
      accountId,
      token: access_token,
      refreshToken: refresh_token,
    })
    return { accountId, brandId: (await electronAPI.brands.create({ name: '砚光' })).data!.id }
  }, account)
  const conversation = await openConversation(first.page, worker)

  await conversation.prompt('一', '写到一半')
  await conversation.stop()
  await conversation.hear('completed')
  // Stopping must also close the request to the model, which would otherwise stay open for good.
  await model.requests[0].closed

  // This prompt uses two turns: the first saves a file, and its tool result leads to the second,
  // which hangs until the kill.
  await conversation.prompt('二', '来不及保存')
  const { pid } = first.process
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ')
  process.kill(Number(children.find(id => desktop.commandOf(id).includes('out/worker'))), 'SIGKILL')
  await conversation.hear('TransportStreamClosed')
  await conversation.prompt('三', 'completed')

  first.process.kill()
  await first.exited
  // With the model gone, the transcript below can only come from what was stored.
  await model.stop()
  const second = await desktop.open({ VELMORA_SERVICE_URL: service.url })
  const reopened = await openConversation(second.page, worker)
  // The half answer of the stopped run is kept. 来不及保存 is missing, since the worker was killed
  // while that turn was still streaming.
  expect(await reopened.transcript()).toEqual(['一', '写到一半', '二', '先存文件', 'tool', '三', '都还在'])
  // No model can supply a title now, so the message itself serves, its two spaces reduced to one.
  expect(await reopened.title('模型  连不上')).toEqual({ title: '模型 连不上' })
})
