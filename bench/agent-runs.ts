import { statSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { type ScriptedModel, startScriptedModel } from '../service/testing-model'
import { log } from '../worker/log'
import { startAgent } from '../worker/testing'
import { report } from './support/report'

const ANSWER = '净水器的滤芯建议每六个月更换一次。'.repeat(20)
const TURNS = 100
const PIECE_LENGTH = 20

type Agent = Awaited<ReturnType<typeof startAgent>>

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]
const kilobytes = (bytes: number) => `${(bytes / 1024).toFixed(0)} KB`
const bytesOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

async function timed(work: () => Promise<unknown>) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function databaseSize({ folder }: Agent) {
  const db = new Database(join(folder, 'checkpointer.db'))
  db.pragma('wal_checkpoint(TRUNCATE)')
  db.close()
  return statSync(db.name).size
}

/** The time from a prompt to the first event of its answer. */
async function timeToFirstEvent(agent: Agent) {
  agent.sent.length = 0
  const start = Date.now()
  await agent.prompt('滤芯多久换一次？').completion
  return agent.events().find(({ method }) => method === 'messages').params.timestamp - start
}

async function longConversation(model: ScriptedModel, agent: Agent) {
  const ask = () =>
    fetch(`${model.url}/chat/completions`, { method: 'POST', body: '{"stream":true,"messages":[]}' })
  const direct: number[] = []
  const firstEvents: number[] = []
  for (let turn = 0; turn < TURNS; turn++) {
    direct.push(await timed(async () => (await ask()).text()))
    firstEvents.push(await timeToFirstEvent(agent))
  }
  const [early, late] = [firstEvents.slice(0, 10), firstEvents.slice(-10)].map(median)
  report('prompt to first event', `${early} ms in a new thread, ${late} ms at ${TURNS * 2} messages`)
  report("the model's own whole reply", `${median(direct).toFixed(1)} ms`)
  const read = await timed(() => agent.getState('thread'))
  const state = bytesOf(await agent.getState('thread'))
  report('state read', `${read.toFixed(0)} ms for ${kilobytes(state)}`)
  report('sent to the window in the last turn', kilobytes(bytesOf(agent.events())))
  report(
    'checkpoints',
    `${kilobytes(databaseSize(agent) / TURNS)} a turn for ${kilobytes(state / TURNS)} of messages`,
  )
}

async function writtenFile(model: ScriptedModel, agent: Agent, size: number) {
  await agent.deleteThread('thread')
  agent.sent.length = 0
  const args = { file_path: `/knowledge/${size}.md`, content: 'abcdefghi '.repeat(size / 10) }
  model.add({ toolCalls: [{ name: 'write_file', args }], argumentPieceLength: PIECE_LENGTH })
  const duration = await timed(() => agent.prompt('写').completion)
  const sent = kilobytes(bytesOf(agent.events()))
  report(
    `a file of ${size / 1000} KB in pieces of ${PIECE_LENGTH}`,
    `${sent} to the window, ${duration.toFixed(0)} ms`,
  )
}

/** What the agent adds to the model's own time and bytes. */
export default async function agentRuns() {
  log.info = () => {}
  const model = await startScriptedModel(() => ANSWER, { asProxy: true })
  const agent = await startAgent(model.url)
  agent.listen()
  await longConversation(model, agent)
  for (const size of [50_000, 100_000]) await writtenFile(model, agent, size)
  await agent.stop()
  await model.stop()
}
