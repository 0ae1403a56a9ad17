import { newWorker, TESTING_WORKER, withAgentHost } from './support/agent-workers'
import { report } from './support/report'

const WORKERS = 4
const REQUESTS = 1000

/** Four workers ask for model tokens and give them back. */
export default async function agentTokens() {
  await withAgentHost(TESTING_WORKER, async ({ pool, bridge }) => {
    const workers = Array.from({ length: WORKERS }, newWorker)
    await Promise.all(workers.map(worker => pool.getOrCreateWorker(worker)))
    const acquiring: number[] = []
    const bare: number[] = []

    async function work(worker: (typeof workers)[number]) {
      const timeOf = async (type: string, params: unknown) => {
        const start = performance.now()
        await bridge.request({ ...worker, type, params })
        return performance.now() - start
      }
      for (let i = 0; i < REQUESTS / WORKERS; i++) {
        const payload = { ...worker, requestId: `${i}`, timeoutMs: 60_000 }
        acquiring.push(await timeOf('ask', ['concurrency:acquireLLMToken', payload]))
        await timeOf('ask', ['concurrency:releaseLLMToken', payload])
        bare.push(await timeOf('post', []))
      }
    }
    await Promise.all(workers.map(work))
    const percentile = (times: number[]) => times.sort((a, b) => a - b)[REQUESTS * 0.95].toFixed(2)
    report('a command that makes the worker acquire a token, 95th percentile', `${percentile(acquiring)} ms`)
    report('a command that does nothing, 95th percentile', `${percentile(bare)} ms`)
  })
}
