import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import Database from 'better-sqlite3'
import { setActiveAccountId } from '../main/accounts/active-account'
import { TokenStore } from '../main/accounts/token-store'
import { log } from '../main/base/log'
import { configure } from '../main/db/app-database'
import { BrandRepo } from '../main/db/brand-repo'
import { GeoQuestionsRepo } from '../main/db/geo-questions-repo'
import { migrate } from '../main/db/migrations'
import { createSearches } from '../main/search/searches'
import { report } from './support/report'
import { startTestServer } from './support/test-server'

const PLATFORMS = ['deepseek', 'wenxin', 'qwen']
const QUESTIONS = 200
const REPLY_MS = 50
const CONCURRENCY = 5

const text = '家用净水器的选购要看滤芯寿命、出水速度和售后服务。'
const sources = Array.from({ length: 10 }, (_, i) => ({
  url: `https://site${i}.com/article/${i}?utm_source=a`,
  title: `家用净水器选购指南（${i}）`,
  snippet: text,
}))
const reply = JSON.stringify({ data: { answer: text.repeat(40), sources, title: null } })

/** Measures a large batch through the service, including storing answers and references, against the bare requests. */
export default async function askQuestions() {
  log.transports.console.level = false
  const folder = await mkdtemp(join(tmpdir(), 'bench-ask-'))
  const server = await startTestServer(REPLY_MS, reply)
  process.env.VELMORA_SERVICE_URL = new URL(server.url).origin
  const token = `head.${Buffer.from(JSON.stringify({ exp: Date.now() / 1000 + 3600 })).toString('base64url')}.signature`
  setActiveAccountId(folder, 'account')
  new TokenStore(folder, 'account').setAccessToken(token, 3600)

  const db = new Database(join(folder, 'velmora.db'))
  configure(db)
  migrate(db, { folder: join(process.cwd(), 'main/db/migrations'), log, onFailure() {} })
  const { workflowSync, questionSearch } = createSearches({
    broadcast() {},
    db,
    userDataDir: folder,
    isServiceLocal: true,
    clientVersion: '',
    track() {},
    getBrowserHost: () => undefined,
    scheduledRuns: { getOccupancy: () => null, claimPage: async () => {} },
    linkCitations: async () => {},
  })
  workflowSync.applyManifest(PLATFORMS.map(code => ({ code, execution_mode: 'server_api', is_active: true })))
  new BrandRepo(db).create({ name: '净泉', enabled_platforms: PLATFORMS }, { id: 'brand' })
  new GeoQuestionsRepo(db).syncQuestions(
    'brand',
    Array.from({ length: QUESTIONS }, (_, i) => ({ question_content: `家用净水器哪个牌子好？（${i}）` })),
  )

  const bare = await timed(async () => {
    let left = QUESTIONS * PLATFORMS.length
    const ask = async () => {
      while (left-- > 0) await (await fetch(server.url, { method: 'POST', body: '{}' })).json()
    }
    await Promise.all(Array.from({ length: CONCURRENCY }, ask))
  })
  let summary = ''
  const batch = await timed(async () => {
    ;({ summary } = await questionSearch.search({ brandId: 'brand' }))
  })
  report('outcome', summary.split('\n').slice(1, 3).join(' '))
  report('the batch', `${batch.seconds.toFixed(2)} s, longest stall ${batch.stallMs.toFixed(0)} ms`)
  report('the bare requests', `${bare.seconds.toFixed(2)} s, longest stall ${bare.stallMs.toFixed(0)} ms`)
  db.close()
  await server.stop()
  await rm(folder, { recursive: true })
}

async function timed(work: () => Promise<unknown>) {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  const startedAt = performance.now()
  await work()
  delays.disable()
  return { seconds: (performance.now() - startedAt) / 1000, stallMs: delays.max / 1e6 }
}
