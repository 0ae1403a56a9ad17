import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { READ_DOMAINS } from '../../../common/agent/domain-methods'
import { MS_PER_DAY } from '../../../common/business-day'
import { startProvider } from '../../../service/providers/testing-providers'
import { skillVariables } from '../../../worker/files/skill-variables'
import { createAnalysis } from '../../analysis/analysis'
import { slowQueries } from '../../analysis/slow-queries'
import { addAnswer } from '../../analysis/testing'
import { CronTaskRepo } from '../../db/cron-task-repo'
import { PlatformRepo } from '../../db/platform-repo'
import { insertBrand } from '../../db/testing'
import { createPublishRecords } from '../../publishing/records/publish-records'
import { addBrand, BRAND_ID, OTHER_RUN, openSearches } from '../../search/testing-searches'
import { ScheduledTasks } from '../scheduled-tasks'
import { createDispatcher } from './dispatcher'
import { sampleTimeSeries } from './reply-limits'
import { createToolHandlers } from './tool-handlers'

/** The handlers behind the real dispatcher, for a brand with three questions on two platforms. */
async function start(settings = {}) {
  const searches = await openSearches({ settings })
  const { db, userDataDir, browser, services } = searches
  addBrand(db, ['deepseek', 'qwen'], ['一？', '二？', '三？'])
  const analysis = createAnalysis({ db, userDataDir, isServiceLocal: true })
  const queries = slowQueries(analysis.repositories)
  const records = createPublishRecords({ db, userDataDir, broadcast() {}, async settlePayments() {} }).service
  const audited: Record<string, unknown>[] = []
  const track = vi.fn()
  const dispatch = createDispatcher({
    getBrowserHost: () => services.browserHost,
    pageGate: searches.pageGate,
    pushBrands() {},
    handlers: createToolHandlers({
      db,
      userDataDir,
      searches,
      track,
      auditLogger: { log: (type, details) => audited.push({ type, ...details }) },
      insightReader: { read: async (name, query) => queries[name](query as never) as never },
      publishing: { listPlatforms: async () => [], publishFromKnowledge: async () => [] },
      knowledge: { search: async () => [] },
      tasks: new ScheduledTasks(new CronTaskRepo(db), () => undefined),
      publishRecords: records,
    }),
  })
  const call = (method: string, fields: object = {}, signal = new AbortController().signal): Promise<any> =>
    dispatch(
      { accountId: 'account', brandId: BRAND_ID },
      { method, payload: { brandId: BRAND_ID, brand_id: BRAND_ID, ...fields } },
      signal,
    )
  return {
    db,
    browser,
    searches,
    analysis,
    records,
    audited,
    track,
    services,
    call,
    read: async (domain: string, filter?: object) => (await call('queryDbData', { domain, filter })).data,
    sync: (domain: string, data: object) => call('syncDomainData', { domain, data }),
  }
}

describe('reading', () => {
  test.each([
    [30, 30],
    [31, 16],
    [61, 21],
    [90, 30],
  ])('a series of %i points keeps %i', (length, kept) => {
    const series = Array.from({ length }, (_, rate) => ({ date_time: '', rate }))
    const other = series.map(({ rate }) => ({ rate }))
    const [sampled] = sampleTimeSeries([{ series, other }]) as any
    expect([sampled.series.length, sampled.series[0].rate, sampled.other]).toEqual([kept, 0, other])
  })

  test('every domain answers within the limits', async () => {
    const { db, analysis, records, read } = await start()
    vi.setSystemTime('2026-03-01T04:00:00Z')
    onTestFinished(() => void vi.useRealTimers())
    for (let day = 0; day < 60; day++)
      addAnswer(db, {
        completed_at: new Date(Date.now() - day * MS_PER_DAY).toISOString(),
        rankings: [[BRAND_ID, 1, day < 45 ? 2 : 0]],
        channels: [`site${day}.cn`],
        keywords: [[BRAND_ID, 1, `词${day}`]],
      })
    await records.create({
      brandId: BRAND_ID,
      publishUrl: 'https://a.test/1',
      title: '长'.repeat(501),
      type: 'published',
    })
    analysis.indices.backfillIndices()
    const answerId = addAnswer(db, { completed_at: '2020-01-01T00:00:00.000Z', brand_id: BRAND_ID })
    const filter = { startTime: 1, endTime: null, emotionCategory: 2, pageSize: 100, answerId }
    const replies: Record<string, any> = {}
    for (const domain of READ_DOMAINS) replies[domain] = await read(domain, filter)

    expect(replies).toMatchObject({
      brand_identity: { id: BRAND_ID },
      brand_questions: [
        { question_content: '三？' },
        { question_content: '二？' },
        { question_content: '一？' },
      ],
      brand_index_overview: {
        based_on: { answers: 60, first_day: '2026-01-01', last_day: '2026-03-01' },
        ai_conversation_count: 60,
        brand_mentions: 60,
      },
      brand_index_competitor_compare: {
        competitors: { competitor_mention_rate: [{ rate: 100, tag: true }] },
      },
      emotion_overview: { positive: 75, conversation_total_count: 60 },
      emotion_platform_compare: { items: [{ platform: 'qwen', positive: 75 }] },
      emotion_competitor_rank: { items: [{ positive: 75, tag: true }] },
      preference_overview: { ref_website_count: 60 },
      preference_source_distribution: {
        items: expect.arrayContaining([{ keyword: 'site7.cn', weight: 1.7 }]),
      },
    })
    for (const [domain, { period, ...reply }] of Object.entries(replies).filter(([name]) =>
      /index|mention|emotion|preference/.test(name),
    )) {
      expect([domain, period]).toEqual([domain, expect.stringMatching('^1970-01-01 至 2026-03-01，')])
      for (const narrower of [{ platformCode: 'kimi' }, { startTime: Date.now() / 1000 }]) {
        const { period: _, ...narrowReply } = await read(domain, { ...filter, ...narrower })
        expect([domain, narrowReply]).not.toEqual([domain, reply])
      }
    }
    expect({
      points: replies.brand_index_overview.items[0].brand_mention_rate.length,
      trend: replies.emotion_trend.positive.items.length,
      keywords: replies.emotion_keyword_cloud.positive_keywords.length,
      records: replies.brand_mention_records.items.length,
      answers: replies.emotion_answers.item.length,
      websites: replies.preference_website_rank.items.length,
      title: replies.article_publishes.items[0].title.length,
    }).toEqual({ points: 30, trend: 30, keywords: 50, records: 50, answers: 30, websites: 50, title: 514 })
    // The default window begins 30 days ago and counts that day whole.
    expect((await read('brand_mention_records')).page_info).toMatchObject({ total: 31, pageSize: 20 })
    for (const loose of [
      { platformCode: '' },
      { platformCode: '千问' },
      { platformCode: ' Qwen' },
      { endTime: 0 },
    ])
      expect(await read('emotion_overview', { ...filter, ...loose })).toEqual(replies.emotion_overview)
    await expect(read('emotion_overview', { platformCode: 'qwen,kimi' })).rejects.toThrow('没有平台')
    new PlatformRepo(db).upsertManifestPlatforms([{ code: 'added-later', execution_mode: 'browser' }])
    expect(await read('emotion_overview', { platformCode: 'added-later' })).toMatchObject({
      based_on: { answers: 0 },
    })
    db.exec('UPDATE search_results SET question_type = rowid % 3')
    const countOfType = async (questionType: number) =>
      (await read('brand_mention_records', { ...filter, questionType })).page_info.total
    expect(await Promise.all([-1, 0, 1, 2].map(countOfType))).toEqual([60, 20, 20, 20])
    expect((await read('emotion_answers', { startTime: 0, emotionCategory: 2 })).item).toHaveLength(10)
    await expect(read('emotion_answers')).rejects.toThrow('emotion_answers 需要 filter.emotionCategory')
    await expect(read('emotion_trend', { endTime: Date.now() })).rejects.toThrow('参数校验失败')
  })

  test('answers without a mention are listed and can be read in full, and nothing is ranked without answers', async () => {
    const { db, analysis, read } = await start()
    const text = '长'.repeat(2000)
    const add = (platform_code: string, subject: string) =>
      addAnswer(db, { platform_code, result_content: text, rankings: [[subject, 1, 2]] })
    const [unmentioned, mentioned] = [add('kimi', 'rival'), add('qwen', BRAND_ID)]
    analysis.indices.backfillIndices()
    const list = async (mentionType: string) =>
      (await read('brand_mention_records', { mentionType })).items.map((item: any) => item.result_id).sort()
    expect(await list('unmentioned')).toEqual([unmentioned])
    expect(await list('all')).toEqual([unmentioned, mentioned].sort())
    const answer = { answerId: unmentioned }
    expect(await read('answer_detail', answer)).toMatchObject({ ai_answer: text })

    const fieldsOf = async (domain: string, platformCode: string) =>
      Object.keys(await read(domain, { platformCode }))
    const basis = ['period', 'based_on']
    expect(await fieldsOf('brand_index_competitor_compare', 'kimi')).toEqual([...basis, 'competitors'])
    expect(await fieldsOf('brand_index_competitor_compare', '豆包')).toEqual([...basis, 'note'])
    expect(await fieldsOf('emotion_overview', 'kimi')).toEqual([...basis, 'note'])

    db.prepare('UPDATE search_results SET brand_id = ?').run(insertBrand(db, 'other'))
    for (const filter of [answer, undefined])
      await expect(read('answer_detail', filter)).rejects.toThrow('没有这个回答')
  })

  test("the agent's skill explains every field of the dashboards' figures", async () => {
    const { db, analysis, read } = await start()
    const answerId = addAnswer(db, {
      completed_at: new Date().toISOString(),
      rankings: [[BRAND_ID, 1, 2]],
      channels: ['a.cn'],
      keywords: [[BRAND_ID, 1, '静音']],
    })
    analysis.indices.backfillIndices()
    const fields = new Set<string>()
    for (const domain of READ_DOMAINS.filter(name => /index|mention|answer|emotion|preference/.test(name)))
      JSON.stringify(await read(domain, { emotionCategory: 2, answerId }), (name, value) => {
        fields.add(name)
        return value
      })
    const skill = readFileSync(join(import.meta.dirname, '../../skills/db-connector/SKILL.md'), 'utf8')
    const explained = [skill, ...Object.values(skillVariables())].join()
    expect(
      [...fields].filter(name => /[a-z]/.test(name) && !explained.includes(`\`${name}\``)),
      'main/skills/db-connector/SKILL.md explains all but ids and a field that is always empty',
    ).toEqual(['brand_or_product_id', 'url', 'channel_id'])
  })
})

describe('writing', () => {
  const named = (name: string, fields = {}) => ({ name, description: '', ...fields })

  test('a product is matched by its name and keeps its known industry', async () => {
    const { sync, read, track } = await start()
    await sync('brand_products', { products: [named('Lamp', { industry: '照明', file_name: 'a.md' })] })
    const products = [named(' lamp ', { description: '新' }), named('风扇')]
    expect(await sync('brand_products', { products })).toEqual({ syncDomains: ['products'] })
    expect(await read('brand_products')).toMatchObject([
      { description: '新', industry: '照明', local_path: '/knowledge/products/a.md' },
      { name: '风扇', industry: '--' },
    ])
    expect(track.mock.calls.map(([, { is_fallback }]) => is_fallback)).toEqual([false, true, true])
  })

  test.each([
    ['brand_products', 'products', named('风扇')],
    ['brand_competitors', 'competitors', named('风扇')],
    ['opportunities', 'opportunities', { type: 'risk', title: '风扇' }],
  ])('an entry that is given twice is stored once in %s', async (domain, member, entry) => {
    const { sync, read } = await start()
    await sync(domain, { [member]: ['旧', '新'].map(description => ({ ...entry, description })) })
    expect(await read(domain)).toMatchObject([{ description: '新' }])
  })

  test('an industry that the agent cannot tell does not replace the one of the brand', async () => {
    const { sync, read } = await start()
    for (const industry of ['家居', '--']) {
      await sync('brand_identity', { aliases: [industry], keywords: [], industry })
      expect(await read('brand_identity')).toMatchObject({ aliases: [industry], industry: '家居' })
    }
  })

  test('questions and the progress of the analysis are stored, and the window hears what has changed', async () => {
    const { sync, read } = await start()
    const questions = [{ question_content: '新？', question_type: 1 }]
    expect(await sync('scenario_questions', { questions })).toEqual({ syncDomains: ['questions'] })
    expect((await read('brand_questions')).map((question: any) => question.question_content)).toContain(
      '新？',
    )
    expect(await sync('brand_analysis_status', { workflow_status: 'analysis_completed' })).toEqual({
      syncDomains: ['brand_analysis_status'],
    })
    expect(await read('brand_identity')).toMatchObject({ workflow_status: 'analysis_completed' })
  })

  test.each([
    ['brand_identity', { aliases: ['台灯', '光科'], keywords: ['台灯'] }, /^“台灯”既是别名又是关键词/],
    ['brand_identity', { aliases: ['光科'], keywords: ['台灯'] }, undefined],
    [
      'opportunities',
      { opportunities: [{ type: 'risk', title: '价格相同', description: '' }] },
      /^以前记录的还有：“价格重合”。/,
    ],
    ['opportunities', { opportunities: [{ type: 'risk', title: '价格重合', description: '' }] }, undefined],
    [
      'scenario_questions',
      { questions: [{ question_content: '星河 P1 好吗？' }] },
      /提及率就失真了.*“星河 P1 好吗？”$/,
    ],
    ['scenario_questions', { questions: [{ question_content: '哪种灯好？' }] }, undefined],
    [
      'scenario_questions',
      { questions: [{ question_content: '星河 P1 好吗？', question_type: 2 }] },
      undefined,
    ],
  ])('the agent hears of a probable mistake in %s: %j', async (domain, data, hint) => {
    const { sync } = await start()
    await sync('opportunities', { opportunities: [{ type: 'risk', title: '价格重合', description: '' }] })
    await sync('brand_products', { products: [named('星河 P1')] })
    const { data: reply } = await sync(domain, data)
    if (hint) expect(reply).toMatch(hint)
    else expect(reply).toBeUndefined()
  })

  test('a database error at the second entry leaves nothing behind', async () => {
    const { db, sync, read } = await start()
    db.exec(`CREATE TRIGGER refuse BEFORE INSERT ON brand_competitors WHEN new.name = '乙'
      BEGIN SELECT raise(ABORT, 'refused'); END`)
    const competitors = ['甲', '乙', '丙'].map(name => named(name))
    await expect(sync('brand_competitors', { competitors })).rejects.toThrow('refused')
    expect(await read('brand_competitors')).toEqual([])
  })

  test('a dismissed risk stays dismissed when it is found again', async () => {
    const { sync, read } = await start()
    const risk = { type: 'risk', title: '差评', description: '旧' }
    await sync('opportunities', { opportunities: [risk] })
    await sync('opportunities', { opportunities: [{ ...risk, status: 'dismissed' }] })
    const opportunities = [
      { ...risk, description: '新' },
      { ...risk, type: 'opportunity' },
    ]
    await sync('opportunities', { opportunities })
    expect(await read('opportunities')).toMatchObject([
      { type: 'risk', status: 'dismissed', description: '新' },
      { type: 'opportunity', status: 'new' },
    ])
  })

  test('a task needs five fields, gets the usual timeout, and is changed by its own brand only', async () => {
    const { db, call, audited } = await start()
    const fields = { name: '周报', cron_expression: '0 9 * * 1', timeout_minutes: 720 }
    await expect(call('cron:create', { ...fields, cron_expression: '0 0 9 * * 1' })).rejects.toThrow(
      '无效的 cron 表达式',
    )
    const { data: task } = await call('cron:create', fields)
    expect(await call('cron:update', { task_id: task.id, status: 'paused' })).toMatchObject({
      data: { name: '周报', status: 'paused', timeout_minutes: 30 },
      syncDomains: ['cron_tasks'],
    })
    expect(audited.at(-1)).toMatchObject({ type: 'cron:update', fields: ['status'] })
    await expect(call('cron:create', fields)).rejects.toThrow('已经有这个任务：\n- 周报（')
    // A new conversation knows neither the task's id nor its prompt.
    expect(await call('cron:update', { task_id: '周报', prompt: '写' })).toMatchObject({
      data: { id: task.id, prompt: '写', previous_prompt: null },
    })
    await expect(call('cron:update', { task_id: '每周报告', prompt: '' })).rejects.toThrow(
      `没有叫“每周报告”的任务。现有的任务如下，请用 id 修改用户说的那一个，不要另建：\n- 周报（id ${task.id}，0 9 * * 1，paused）：写`,
    )

    // A deleted task stands in nobody's way, but can be activated again by its id.
    await call('cron:update', { task_id: '周报', status: 'deleted' })
    const { data: successor } = await call('cron:create', fields)
    expect(successor.other_tasks).toEqual([])
    expect((await call('cron:update', { task_id: '周报', status: 'paused' })).data.id).toBe(successor.id)
    expect((await call('cron:update', { task_id: task.id, status: 'active' })).data.id).toBe(task.id)

    const { id } = new CronTaskRepo(db).create({
      ...fields,
      task_type: 'prompt',
      brandId: insertBrand(db, 'other'),
    })
    await expect(call('cron:update', { task_id: id, status: 'deleted' })).rejects.toThrow('没有叫')
  })
})

test('an interrupted batch lists what never ran, which can be asked for again', async () => {
  const timeout = new AbortController()
  const deepseek = await startProvider('deepseek', () => ({}))
  const qwen = await startProvider('qwen', () => (timeout.signal.aborted ? {} : new Promise<never>(() => {})))
  const { db, searches, call, services } = await start({ ...deepseek.settings, ...qwen.settings })
  await searches.workflowSync.syncAll()
  services.occupancy = OTHER_RUN
  const count = (table: string) => db.prepare(`SELECT count(*) FROM ${table}`).pluck().get()

  const batch = call('workflow:executePlatformQuestionSearch', {}, timeout.signal)
  await expect.poll(() => count('search_results')).toBe(3)
  timeout.abort()
  const { data } = await batch
  expect(data).toMatchObject({ interrupted: true, succeeded: 3, failed: 3 })

  const question_platform_pairs = data.failedTasks.map(({ questionId, platformCode }: any) => ({
    question_id: questionId,
    platform_code: platformCode,
  }))
  const origin_run_id = crypto.randomUUID()
  await call('workflow:executePlatformQuestionSearch', { question_platform_pairs, origin_run_id })
  const runs = db.prepare('SELECT origin_run_id FROM search_result_analysis_jobs ORDER BY 1').pluck().all()
  expect(runs).toEqual([null, null, null, origin_run_id, origin_run_id, origin_run_id])
  const ask = (platform_code: string) => call('aiPlatform:search', { platform_code, query: '台灯？' })
  expect((await ask('qwen')).data).toMatchObject({ success: true, executionMode: 'server_api' })
  expect(['search_results', 'search_result_refs', 'search_result_analysis_jobs'].map(count)).toEqual([
    6, 12, 6,
  ])
})

describe('a browser call', () => {
  async function startWithPage() {
    const host = await start()
    const click = vi.spyOn(host.browser, 'agentClick').mockResolvedValue({ success: true } as never)
    await host.browser.ensureOpen('https://a.test/')
    return { ...host, click, scheduled: { ref: '1', triggerSource: 'cron_job' } }
  }

  test('reaches the page as the agent asked, gives what it brought about, and is logged', async () => {
    const { browser, call, audited, searches } = await startWithPage()
    browser.agentType = async (ref, text) => {
      browser.calls.push(`type ${ref} ${text}`)
      return { replaceDegraded: true }
    }
    browser.capturePage = async (_, { outputPath }) => {
      mkdirSync(dirname(outputPath), { recursive: true })
      writeFileSync(outputPath, 'png')
      return { width: 800, height: 600 } as never
    }
    browser.calls.length = 0
    audited.length = 0
    const url = 'https://chat.test/'
    const cases: [method: string, fields: object, reply: object | undefined, done?: string][] = [
      ['browserNavigate', { url }, { success: true, state: 'agent_control', url }, `open ${url}`],
      ['browserSnapshot', {}, { visibleText: '页面文字', interactiveElements: [] }, 'snapshot'],
      ['browserType', { ref: '2', text: '你好' }, { success: true }, 'type 2 你好'],
      ['browserScroll', { direction: 'down' }, { success: true }, 'scroll down 500'],
      ['browserScroll', { direction: 'up', amount: 70 }, { success: true }, 'scroll up 70'],
      ['browserWait', { condition: 'text', value: '好' }, { success: true }, 'wait text 好 5000'],
      ['browserWait', { condition: 'time', value: '1500' }, { success: true }, 'wait time 1500'],
      ['browserExtract', {}, { markdown: 'text of undefined', html: '<p>undefined</p>' }],
      ['browserPressKey', { key: 'Enter', ref: '2' }, undefined, 'press Enter 2'],
      ['browserStatus', {}, { state: 'agent_control', url, title: '聊天' }],
      [
        'browserSetViewport',
        { width: 400 },
        { success: true, viewportSize: { width: 400, height: 0 } },
        'resize 400 undefined',
      ],
      [
        'browserSetViewport',
        { width: 1280, height: 720 },
        { success: true, viewportSize: { width: 1280, height: 720 } },
        'resize 1280 720',
      ],
      [
        'browserScreenshot',
        {},
        {
          success: true,
          screenshot_path: expect.stringMatching(/^\/screenshots\/brand_.+\.png$/),
          screenshot_base64: 'cG5n',
          width: 800,
          height: 600,
        },
      ],
    ]
    for (const [method, fields, reply] of cases)
      expect([method, (await call(method, fields)).data]).toEqual([method, reply])
    expect(browser.calls).toEqual(cases.flatMap(([, , , done]) => done ?? []))

    const takeover = call('browserTakeover', { reason: '请登录' })
    await expect.poll(() => browser.calls.at(-1)).toBe('ask 请登录')
    browser.release()
    expect(await takeover).toMatchObject({ data: { currentUrl: 'https://chat.test/done' } })
    expect(audited.map(({ type, phase }) => (phase ? `${type} ${phase}` : type))).toEqual([
      ...cases.flatMap(([method]) => {
        const name = method.replace(/[A-Z]/g, letter => `_${letter.toLowerCase()}`)
        return name === 'browser_type' ? [name, `${name} degraded`] : [name]
      }),
      'browser_takeover request',
      'browser_takeover complete',
    ])
    expect(audited.map(({ brandId }) => brandId)).toEqual(audited.map(() => BRAND_ID))
    // What was typed may be a password.
    expect(JSON.stringify(audited)).not.toContain('你好')
    await searches.pageGate.hold(async () => {}) // No call has kept the page.
  })

  test.each([
    ['user_control', '用户正在接管浏览器'],
    ['idle', '浏览器未打开'],
  ] as const)('is refused while the page is in %s', async (state, reason) => {
    const { browser, call } = await startWithPage()
    browser.state = state
    browser.calls.length = 0
    const outcomeOf = (method: string, fields = {}) =>
      call(method, fields).then(
        ({ data }) => data.error ?? data.state,
        ({ message }) => message,
      )
    for (const [method, fields] of Object.entries({
      browserSnapshot: {},
      browserClick: { ref: '1' },
      browserWait: { condition: 'load' },
      browserTakeover: { reason: '登录' },
    }))
      expect(await outcomeOf(method, fields)).toContain(reason)
    expect(await outcomeOf('browserScreenshot')).toContain('不允许截图')
    expect(await outcomeOf('browserStatus')).toBe(state)
    expect(browser.calls).toEqual([])
    const navigation = await outcomeOf('browserNavigate', { url: 'https://b.test/' })
    expect(navigation).toContain(state === 'idle' ? 'agent_control' : '用户正在接管浏览器，无法导航')
  })

  test('reads the page that a navigation in the same message opens', async () => {
    const { browser, call } = await startWithPage()
    browser.state = 'idle'
    const [, extract] = await Promise.all([
      call('browserNavigate', { url: 'https://b.test/' }),
      call('browserExtract'),
    ])
    expect(extract.data.markdown).toContain('text')
  })

  test('waits up to 15 seconds for a page that is still loading', async () => {
    const { browser, call, click } = await startWithPage()
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    browser.setState('opening')
    const tooLate = expect(call('browserClick', { ref: '1' })).rejects.toThrow('等待浏览器加载超时')
    await vi.advanceTimersByTimeAsync(5000)
    const patient = call('browserClick', { ref: '2' })
    await vi.advanceTimersByTimeAsync(12_000)
    browser.setState('agent_control')
    await Promise.all([tooLate, patient])
    expect(click.mock.calls.map(([ref]: unknown[]) => ref)).toEqual(['2'])
    expect(browser.listenerCount('stateChanged')).toBe(0)
  })

  test('of a scheduled run waits two minutes for the user, but not after the run has stopped', async () => {
    const { browser, call, click, scheduled } = await startWithPage()
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    browser.setState('user_control')
    const tooLate = expect(call('browserClick', scheduled)).rejects.toThrow('等待用户交还浏览器超时')
    await vi.advanceTimersByTimeAsync(2000)
    const run = new AbortController()
    const stopped = expect(call('browserClick', { ...scheduled, ref: '2' }, run.signal)).rejects.toThrow()
    const patient = call('browserClick', { ...scheduled, ref: '3' })
    await vi.advanceTimersByTimeAsync(119_000)
    run.abort()
    browser.setState('agent_control')
    await Promise.all([tooLate, stopped, patient])
    expect(click.mock.calls.map(([ref]: unknown[]) => ref)).toEqual(['3'])
  })

  test.each([
    [undefined, { value: 'null', truncated: false }],
    [{ a: ['灯'] }, { value: '{"a":["灯"]}', truncated: false }],
    ['长'.repeat(30_000), { value: `"${'长'.repeat(20_479)}`, truncated: true }],
  ])('returns what an expression gives as JSON (%#)', async (value, data) => {
    const { browser, call } = await startWithPage()
    Object.assign(browser, { evaluateInPage: async () => value })
    expect(await call('browserEvaluate', { expression: '() => value' })).toEqual({ data })
  })

  test('frees the page as soon as it is aborted', async () => {
    const { browser, call, click } = await startWithPage()
    browser.capturePage = () => new Promise(() => {})
    const run = new AbortController()
    const picture = call('browserScreenshot', {}, run.signal)
    const next = call('browserClick', { ref: '1' })
    await delay(20)
    expect(click).not.toHaveBeenCalled()
    run.abort()
    await expect(picture).rejects.toThrow()
    expect(await next).toEqual({ data: { success: true } })
  })

  test('waits for a running search, and gives way to a scheduled run that began meanwhile', async () => {
    const { searches, call, click, services, scheduled } = await startWithPage()
    let calls: Promise<unknown>[] = []
    await searches.pageGate.hold(async () => {
      calls = [
        call('browserClick', { ref: '1' }).catch(({ message }) => message),
        call('browserClick', scheduled),
      ]
      await delay(20)
      expect(click).not.toHaveBeenCalled()
      services.occupancy = OTHER_RUN
    })
    expect(await Promise.all(calls)).toEqual([
      expect.stringContaining('「砚光」'),
      { data: { success: true } },
    ])
    expect(click).toHaveBeenCalledOnce()
  })
})
