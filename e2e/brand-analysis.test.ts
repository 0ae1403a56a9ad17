// The scripted model makes the example calls of the skill files, so a skill that the application cannot follow fails here.
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { getIndustryLabelsSnapshot } from '../common/agent/llm-config'
import { KNOWLEDGE_SYSTEM_FILES } from '../common/knowledge'
import { assembleRelease } from '../scripts/pack-release.mjs'
import type { ModelRequest, ScriptedReply, Turn } from '../service/testing-model'
import { codeBlocks, exampleCalls, readSkillFiles } from '../worker/skill-check'
import { CONVERSATION, openConversation } from './support/open-conversation'
import { useDesktop } from './support/use-desktop'

const files = readSkillFiles(join(import.meta.dirname, '../main/skills'))
const ORCHESTRATOR = 'brand-analysis-orchestrator'
const EXAMPLE_SITE = 'https://www.example.com'
const PAGES: Record<string, [type: string, body: string]> = {
  '/': [
    'text/html',
    `<title>净泉净水器</title><meta name="Robots" content="noindex">
    <script type="application/ld+json">{"@graph":[{"@type":"Organization","name":"净泉"}]}</script>
    <script type="application/ld+json">{broken</script>
    <main><h1>小户型净水</h1><p>更新于 2026-05-01</p><a href="/about">关于我们</a>
    <a href="https://other.example">友情链接</a></main>`,
  ],
  '/robots.txt': ['text/plain', 'User-agent: *\nDisallow: /admin\nSitemap: https://a.example/sitemap.xml'],
  '/sitemap.xml': [
    'application/xml',
    '<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9"><url><loc>https://a.example/</loc><lastmod>2026-05-01</lastmod></url></urlset>',
  ],
}

const site = createServer(({ url = '' }, response) => {
  const [type, body] = PAGES[url] ?? ['text/plain', 'not found']
  response.writeHead(PAGES[url] ? 200 : 404, { 'content-type': `${type}; charset=utf-8` }).end(body)
})
const desktop = useDesktop()
let siteUrl: string
let chat: Awaited<ReturnType<typeof openConversation>>
/** The remaining turns of the main agent, and of each sub-agent by its task's description. */
const mainTurns: Turn[] = []
const subAgentTurns = new Map<string, Turn[]>()
/** Now and then the server is busy, or loses the connection before its reply begins. */
let requestCount = 0

beforeAll(async () => {
  // A release holds no sources, so its worker can only find the skills that were packed.
  await assembleRelease(join(desktop.folder, 'Sorvent'), '1.0.0')
  desktop.command = [join(desktop.folder, 'Sorvent/sorvent')]
  await once(site.listen(0, '127.0.0.1'), 'listening')
  siteUrl = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  chat = await openConversation(desktop, ['materials/品牌手册.md'], request => {
    requestCount++
    if (requestCount % 20 === 0) return { status: 503, message: 'Server overloaded' }
    if (requestCount % 50 === 0) return { breakOff: true }
    const turns = subAgentTurns.get(textsOf(request, 'user')[0]) ?? mainTurns
    return turns.shift() ?? '没有更多步骤'
  })
})
afterAll(() => {
  site.close().closeAllConnections()
  return chat.stop()
})

const textsOf = ({ body }: ModelRequest, role: string) =>
  body.messages
    .filter(message => message.role === role)
    .map(({ content }) => (Array.isArray(content) ? content.map(part => part.text).join('') : `${content}`))

const toolResults = () => [...new Set(chat.model.requests.flatMap(request => textsOf(request, 'tool')))]

const call = (name: string, args: object | string): ScriptedReply => ({ toolCalls: [{ name, args }] })
const together = (...replies: ScriptedReply[]) => ({ toolCalls: replies.flatMap(reply => reply.toolCalls!) })
const read = (skill: string) => call('read_file', { file_path: `/skills/${skill}/SKILL.md`, limit: 1000 })

/** Returns the skill's example calls of the matching tools, in the order of its text. */
const examples = (skill: string, tools = /^(query_db_data|sync_domain_data|glob|\w+_file)$/) =>
  exampleCalls(files[`${skill}/SKILL.md`])
    .filter(({ name }) => tools.test(name))
    .map(({ name, args }) => call(name, args.replace(`"url": "${EXAMPLE_SITE}`, `"url": "${siteUrl}`)))

/** Hands a step to a sub-agent, which reads the skill that the orchestrator's table names for that step. */
function delegate(step: number, turnsOf: (skill: string) => Turn[] = examples) {
  const row = new RegExp(`^\\| ${step} \\|[^|]+\\| \`([a-z-]+)\``, 'm')
  const [, skill] = row.exec(files[`${ORCHESTRATOR}/SKILL.md`])!
  const description = `# 第 ${step} 步\n执行 ${skill}`
  subAgentTurns.set(description, [read(skill), ...turnsOf(skill), `第 ${step} 步完成`])
  return call('task', { subagent_type: 'general-purpose', description })
}

function inspectSite() {
  const scripts = codeBlocks(files['seo-diagnoser/reference/detection-scripts.md'], 'js')
  const [head, content, links, robots, sitemap] = scripts.map(expression =>
    call('browser_evaluate', { expression }),
  )
  const open = (path: string) => call('browser_navigate', { url: siteUrl + path })
  return [open('/'), head, content, links, open('/robots.txt'), robots, open('/sitemap.xml'), sitemap]
}

async function converse(message: string, turns: Turn[], lastWords: string) {
  mainTurns.push(...turns, lastWords)
  await chat.say(message)
  const shown = () => chat.page.$eval(CONVERSATION, element => element.textContent).catch(() => '')
  await expect.poll(shown, { timeout: 120_000 }).toContain(lastWords)
}

/** Returns what the agent reads when it queries the domain. */
async function query(domain: string) {
  await converse('查一下', [call('query_db_data', { domain })], `已查询 ${crypto.randomUUID().slice(0, 8)}`)
  return JSON.parse(textsOf(chat.model.requests.findLast(({ body }) => body.tools)!, 'tool').at(-1)!)
}

test('the thirteen steps analyse a fresh brand', { timeout: 240_000 }, async () => {
  const [checkStatus, begin, finish] = examples(ORCHESTRATOR, /^(query_db_data|sync_domain_data)$/)
  await converse(
    '请进行品牌初始化分析',
    [
      read(ORCHESTRATOR),
      checkStatus,
      begin,
      together(
        call('knowledge_search', { query: '内容' }),
        delegate(2, skill => examples(skill, /^browser_(navigate|extract|evaluate)$/)),
      ),
      delegate(3, skill => examples(skill, /^write_file$/)),
      read('info-gap-checker'),
    ],
    '请确认竞品和产品',
  )
  const firstRequest = chat.model.requests.find(({ body }) => body.tools)!
  const listed = textsOf(firstRequest, 'system')[0].match(/\/skills\/[a-z-]+\/SKILL\.md/g)
  expect(new Set(listed).size).toBe(18)
  expect(await query('brand_identity')).toMatchObject({ workflow_status: 'analyzing' })

  await converse(
    '全部',
    [
      ...examples('info-gap-checker', /^write_file$/),
      delegate(5, skill => [...inspectSite(), ...examples(skill, /^write_file$/)]),
      delegate(6, skill => examples(skill, /^(glob|edit_file|sync_domain_data)$/)),
      together(delegate(7), delegate(8)),
      delegate(9),
      together(delegate(10), delegate(11)),
      delegate(12),
      finish,
    ],
    '分析已完成',
  )

  expect([...subAgentTurns.values()].flat()).toEqual([])
  expect(requestCount).toBeGreaterThan(50)
  const failure = /^(Error|Cannot|同步失败|查询失败|文件操作被拒绝|Search failed|\{"error")|^ {2}"warnings"/m
  expect(toolResults().filter(result => failure.test(result))).toEqual([])
  const profiler = toolResults().find(result => result.includes('name: brand-profiler'))
  expect(profiler).toContain(getIndustryLabelsSnapshot().join('、'))

  const knowledge = join(desktop.userDataDir, '.materials/brands', chat.brandId, 'knowledge')
  const expectedFiles = [
    ...Object.keys(KNOWLEDGE_SYSTEM_FILES),
    'products/净泉R600.md',
    'competitors/澄川.md',
    'reports/seo-diagnosis_净泉_2026-05-18.md',
    'reports/初始诊断报告_2026-05-18.md',
  ]
  expect(expectedFiles.filter(path => !existsSync(join(knowledge, path)))).toEqual([])
  expect(readFileSync(join(knowledge, 'profile/overview.md'), 'utf8')).toContain('画像阶段：终稿')
  expect(await query('brand_identity')).toMatchObject({
    workflow_status: 'analysis_completed',
    aliases: ['净泉科技'],
  })
  expect(await query('brand_products')).toMatchObject([{ local_path: '/knowledge/products/净泉R600.md' }])
  expect(await query('brand_competitors')).toMatchObject([{ local_path: '/knowledge/competitors/澄川.md' }])
  expect(await query('brand_questions')).toMatchObject([{ source_type: 1 }])
})

test('the detection scripts report what the site contains', () => {
  const values = toolResults()
    .filter(result => result.startsWith('{"value"'))
    .map(result => JSON.parse(JSON.parse(result).value))
  expect(values.slice(-5)).toMatchObject([
    { status: 200, robots: 'noindex', jsonLd: [[{ type: 'Organization', name: '净泉' }], '格式错误'] },
    { outline: ['H1 小户型净水'], hasMain: true, dates: ['2026-05-01'] },
    { pages: [[`${siteUrl}/about`, '关于我们']] },
    { hasRules: true, sitemaps: ['https://a.example/sitemap.xml'] },
    { isStandard: true, count: 1, latest: '2026-05-01' },
  ])
})

test('the resolvers move the diagnosed entries on without duplicating them', async () => {
  const turns = ['opportunity-resolver', 'risk-resolver'].flatMap(skill => examples(skill))
  await converse('跟进机会，处理风险', turns, '建议已写好')
  expect(await query('opportunities')).toMatchObject([
    { type: 'opportunity', status: 'in_progress', priority: 'P0' },
    { type: 'risk', status: 'in_progress', priority: 'P1' },
  ])
})
