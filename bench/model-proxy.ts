import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startService } from '../service/index'
import { startScriptedModel, type Turn } from '../service/testing-model'
import { report } from './support/report'

const PIECES = 20_000
const ROUNDS = 30

/** A streamed reply through the proxy, beside the same request sent straight to the model. */
export default async function modelProxy() {
  const dataFolder = await mkdtemp(join(tmpdir(), 'bench-proxy-'))
  const model = await startScriptedModel()
  const service = await startService({ dataFolder, settings: model.settings })
  const { access_token } = await service.signUp('lin')
  const targets = {
    'through the proxy': { url: `${service.url}/api/v1/llm`, key: access_token },
    straight: { url: model.url, key: model.settings.AGENT_KEY },
  }

  for (const [name, { url, key }] of Object.entries(targets)) {
    /** Returns when each piece of text arrived, in milliseconds after the request. */
    const arrivals = async (turn: Turn) => {
      model.add(turn)
      const start = performance.now()
      const { body } = await fetch(`${url}/chat/completions`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${key}` },
        body: JSON.stringify({ model: 'm', stream: true, messages: [{ role: 'user', content: '你好' }] }),
      })
      const times: number[] = []
      for await (const text of body!.pipeThrough(new TextDecoderStream()))
        for (const _ of text.matchAll(/字/g)) times.push(performance.now() - start)
      return times
    }
    const firsts = []
    for (let round = 0; round < ROUNDS; round++) firsts.push((await arrivals('字'))[0])
    const first = firsts.sort((a, b) => a - b)[ROUNDS / 2]
    const perSecond = (PIECES * 1000) / (await arrivals({ text: Array(PIECES).fill('字') })).at(-1)!
    const paced = await arrivals({ text: Array(6).fill('字'), pauseMs: 100 })
    const gaps = paced.slice(1).map((time, i) => (time - paced[i]).toFixed(0))
    report(
      name,
      `first piece after ${first.toFixed(1)} ms, ${perSecond.toFixed(0)} pieces a second, ` +
        `pieces sent 100 ms apart arrive ${gaps.join(', ')} ms apart`,
    )
  }
  await Promise.all([service.stop(), model.stop()])
  await rm(dataFolder, { recursive: true })
}
