/*
 * Assembles a release, runs it against a test model and a test service, and follows the agent's
 * worker processes from outside through `/proc` and signals. `open` registers listeners in the
 * page that append to `agentLog`, and the tests poll that log to learn how far the agent has come.
 * One test kills the worker and then the application; the other lets a scheduled task run and
 * quits the ordinary way.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { assembleRelease } from '../scripts/pack-release.mjs'
import { startTestModel, startTestService } from '../service/testing'
import { useDesktop } from './support/use-desktop'

/**
 * Lives in the page, not in the test process, so only functions passed to `page.evaluate` can
 * reach it. `threadId` is filled in by the cron phases alone.
 */
declare global {
  var agentLog: { at: number; step: string; threadId?: string }[]
}

const slow = { timeout: 30_000 }
const desktop = useDesktop()

// A release has none of the repository's packages in reach.
beforeAll(async () => {
  const installed = join(desktop.folder, 'installed')
  await assembleRelease(installed, '1.0.0')
  desktop.command = [join(installed, 'sorvent')]
})

/**
 * Any failed lookup gives an empty command, so `isWorker` answers false for a process that has
 * ended instead of throwing.
 */
const commandOf = (processId: string | number) => {
  try {
    return desktop.commandOf(`${processId}`)
  } catch {
    return ''
  }
}
const isWorker = (processId: string | number) => commandOf(processId).includes('out/worker/start.js')

/** Starts the application with a signed-in account and one brand, and notes the agent's events in the page. */
async function open(brandName: string, answer: string) {
  const model = await startTestModel(() => answer)
  const service = await startTestService({ settings: model.settings, pageOrigins: [PAGE_ORIGIN] })
  const account = await service.signUp('owner')
  const application = await desktop.open({ VELMORA_SERVICE_URL: service.url })
  const worker = await application.page.evaluate(
    async ({ accountId, access_token: token, refresh_token: refreshToken }, name) => {
      globalThis.agentLog = []
      const note = (step: string, threadId?: string) => agentLog.push({ at: Date.now(), step, threadId })
      // The listeners are in place before sign-in and brand creation, so events caused by either
      // are noted too.
      electronAgentTransport.onAppEvent((_, event) => note(event.type))
      electronAgentTransport.onStreamChunk((_, message) => {
        if ('chunk' in message) note(`lifecycle ${Object(message.chunk.params.data).event}`)
      })
      electronAPI.cron.onRunPhaseChanged(({ phase, threadId }) => note(phase, threadId))
      await electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken })
      return { accountId, brandId: (await electronAPI.brands.create({ name })).data!.id }
    },
    account,
    brandName,
  )
  const { pid } = application.process
  // Read afresh on each call, because a restarted worker has a new process id. The filter also
  // drops the empty entry left by the list's trailing space.
  const workers = () => readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ').filter(isWorker)
  const steps = () => application.page.evaluate(() => agentLog.map(({ step }) => step))
  return { ...application, worker, workers, steps }
}

test('a worker answers, comes back after a kill, and ends with a killed application', async () => {
  const { page, process: main, exited, worker, workers, steps } = await open('禾烛', '你好')
  const thread = { ...worker, threadId: 'thread', streamId: 'stream' }
  const run = () =>
    page.evaluate(async thread => {
      // Without a fresh log, "lifecycle completed" from the first run would satisfy the wait for
      // the second.
      globalThis.agentLog = []
      const subscriptions = [{ channels: ['lifecycle'] }]
      await electronAgentTransport.request({
        ...thread,
        type: 'subscription.reconnect',
        params: { subscriptions },
      })
      await electronAgentTransport.request({ ...thread, type: 'run.start', params: { input: '在吗' } })
    }, thread)

  // Opened once only: after the kill, the second run must still reach the page without another
  // `openStream`.
  await page.evaluate(thread => electronAgentTransport.openStream(thread), thread)
  await run()
  await expect.poll(steps, slow).toContain('lifecycle completed')

  process.kill(Number(workers()[0]), 'SIGKILL')
  await expect.poll(steps, slow).toContain('RuntimeRestarted')
  await run()
  await expect.poll(steps, slow).toContain('lifecycle completed')

  const [last, ...others] = workers()
  expect(others).toEqual([])
  // SIGKILL leaves the application no chance to end its worker, so the worker has to go by itself.
  // That may take a moment, hence the poll.
  main.kill('SIGKILL')
  await exited
  await expect.poll(() => [isWorker(last), desktop.processes()], slow).toEqual([false, []])
})

test('a task runs at the full minute as a conversation, and quitting ends its worker', async () => {
  const { page, process: main, exited, worker, workers, steps } = await open('砚光', '检查完毕')
  // The worker is started first, so that its start does not count as lateness.
  await page.evaluate(async worker => {
    await electronAgentTransport.request({ ...worker, type: 'state.get', threadId: 'thread' })
    await electronAPI.cron.stopAllForBrand(worker.brandId)
    await electronAPI.cron.create({ ...worker, name: '每分钟', prompt: '检查', cron_expression: '* * * * *' })
  }, worker)
  // The next full minute is at most 60 seconds away, which leaves 30 for the run itself.
  await expect.poll(steps, { timeout: 90_000 }).toContain('finished')

  const phases = await page.evaluate(() => agentLog.filter(({ threadId }) => threadId))
  expect(phases.map(({ step }) => step)).toEqual(['queuing', 'running', 'finished'])
  // The remainder is the time since the minute began: a start at 12:34:02.5 gives 2,500 and
  // passes, one at 12:34:15 gives 15,000 and fails.
  expect(phases[0].at % 60_000).toBeLessThan(10_000)
  const threadId = phases[0].threadId!
  const index = readFileSync(
    join(desktop.userDataDir, 'accounts', worker.accountId, 'chat-index.json'),
    'utf8',
  )
  expect(JSON.parse(index)).toMatchObject([{ threadId, title: '每分钟', source: 'cron' }])
  const call = { ...worker, threadId, type: 'state.get' }
  expect(JSON.stringify(await page.evaluate(call => electronAgentTransport.request(call), call))).toContain(
    '检查完毕',
  )

  // A worker must still be running here. With none, the second value would be undefined, which
  // does not equal false.
  const [running] = workers()
  // Sends SIGTERM, which the application answers with an orderly exit, code 0. There is no poll
  // this time: the worker must be gone once the application has exited.
  main.kill()
  expect([await exited, running && isWorker(running)]).toEqual([0, false])
}, 150_000)
