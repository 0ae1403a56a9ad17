// biome-ignore-all lint/suspicious/noTemplateCurlyInString: placeholders of workflows look like that
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import type { WorkflowDefinition } from '../../../common/schemas/workflows'
import { log } from '../../base/log'
import { askOnPage } from '../ask-on-page'
import { TestBrowser, workflowOf } from '../testing'
import { TimeLimit } from '../time-limit'
import { type RunOptions, WorkflowExecutor } from './workflow-executor'

let browser: TestBrowser
let events: [string, Record<string, unknown>][]
const newExecutor = () =>
  new WorkflowExecutor({
    browserHost: browser.asHost,
    accountId: 'account',
    userDataDir: '/data',
    track: (name, properties = {}) => void events.push([name, properties]),
  })
const execute = (workflow: WorkflowDefinition, options?: RunOptions) =>
  newExecutor().execute(workflow, options)
const outcomes = () =>
  events
    .filter(([name]) => name === 'browser_workflow_step')
    .map(([, { step_id, status }]) => `${step_id} ${status}`)

beforeEach(() => {
  browser = new TestBrowser()
  events = []
  vi.useFakeTimers({ shouldAdvanceTime: true, advanceTimeDelta: 20 })
})
afterEach(() => {
  vi.useRealTimers()
})

describe('the order of steps', () => {
  test('follows results, jumps and branches, and is logged', async () => {
    const run = await execute(
      workflowOf(
        [
          { id: 'keep', type: 'store', label: '保存', params: { key: 'answer', value: '${query}' } },
          {
            id: 'long',
            type: 'transform',
            params: { expression: 'state.data.answer.length > 1', outputKey: 'long' },
          },
          {
            id: 'branch',
            type: 'condition',
            params: { expression: 'state.data.long', thenStep: 'copy', elseStep: 'never' },
          },
          { id: 'never', type: 'store', params: { key: 'never', value: 1 } },
          { id: 'copy', type: 'store', params: { key: 'copy', value: '{{ data.answer }}' }, nextStep: 'end' },
          { id: 'skipped', type: 'store', params: { key: 'never', value: 2 } },
          { id: 'end', type: 'extract', params: { selector: '.a', storeKey: 'page' } },
        ],
        { initialState: { data: { query: '初值', other: 1 } } },
      ),
      { inputVariables: { query: '问题' }, brandId: 'brand' },
    )
    expect(run).toMatchObject({
      success: true,
      finalState: {
        data: { query: '问题', other: 1, answer: '问题', long: true, copy: '问题', page: 'text of .a' },
        extractedContent: 'text of .a',
        workflow: { platform_code: 'test' },
      },
    })
    expect(run.finalState.data).not.toHaveProperty('never')
    expect(run.finalState.logs.map(({ message }) => message)).toEqual([
      '步骤完成: 保存',
      '步骤完成: transform',
      '步骤完成: condition',
      '步骤完成: store',
      '步骤完成: extract',
    ])
    expect(events[0]).toEqual([
      'browser_workflow_step',
      expect.objectContaining({
        brand_id: 'brand',
        step_label: '保存',
        status: 'success',
        url: 'https://chat.test/',
      }),
    ])
  })

  test('can start at a later step, if that step exists', async () => {
    const workflow = workflowOf([
      { id: 'a', type: 'store', params: { key: 'a', value: 1 } },
      { id: 'b', type: 'store', params: { key: 'b', value: 1 } },
    ])
    expect((await execute(workflow, { resumeFromStepId: 'b' })).finalState.data).toEqual({ b: 1 })
    expect(events[0][0]).toBe('browser_workflow_retry')
    await expect(execute(workflow, { resumeFromStepId: 'c' })).rejects.toThrow('恢复步骤不存在: c')
    expect((await execute(workflowOf([]))).success).toBe(true)
  })

  test('ends an endless loop without blocking the event loop', async () => {
    vi.useRealTimers()
    // Most of the time would go into printing tens of thousands of lines.
    const printed = vi.spyOn(log, 'info').mockReturnValue()
    onTestFinished(() => printed.mockRestore())
    let turns = 0
    const others = setInterval(() => turns++, 1)
    const run = await execute(
      workflowOf([{ id: 'a', type: 'condition', params: { expression: 'true', thenStep: 'a' } }]),
    )
    clearInterval(others)
    expect(run).toMatchObject({ success: false, error: '工作流超过 10000 步仍未结束，已停止' })
    expect(turns).toBeGreaterThan(5)
  })

  test.each([
    [{ id: 'a', type: 'fly' }, '未知的步骤类型: fly'],
    [{ id: 'a', type: 'constructor' }, '未知的步骤类型: constructor'],
    [
      { id: 'a', type: 'condition', params: { expression: 'true', thenStep: 'gone' } },
      '跳转目标步骤不存在: gone',
    ],
    [{ id: 'a', type: 'click' }, 'click 步骤需要先执行 snapshot'],
  ])('%j fails: %s', async (step, error) => {
    expect(await execute(workflowOf([step as never]))).toMatchObject({ success: false, error })
  })
})

describe('a step that fails', () => {
  const clickStep = { id: 'go', type: 'click' as const, params: { tag: 'button' } }
  const look = { id: 'look', type: 'snapshot' as const }
  const fails = (...messages: string[]) => {
    const click = vi.fn(async () => {
      throw new AppError('internal', messages.shift() ?? '点不到')
    })
    browser.agentClick = click
    return click
  }
  beforeEach(() => {
    browser.elements = [{ tag: 'button' }]
  })

  test('is retried as configured and then ends the run with diagnostic details', async () => {
    const click = fails()
    const run = await execute(workflowOf([look, { ...clickStep, retryCount: 2 }]), {
      brandId: '../brand',
      executionId: 'run/1',
    })
    expect(click).toHaveBeenCalledTimes(3)
    expect(run).toMatchObject({
      success: false,
      error: '点不到',
      failedStep: { id: 'go' },
      stepResult: { status: 'failed', error: '点不到', screenshot_path: '/screenshots/run_1_go.png' },
    })
    const screenshot = join('/data/accounts/account/brands/___brand/screenshots', 'run_1_go.png')
    expect(browser.calls).toContain(`capture ${screenshot}`)
    expect(run.finalState.logs.map(({ message }) => message)).toEqual([
      '步骤完成: snapshot',
      '步骤失败: 点不到',
    ])
    expect(events.at(-1)).toEqual([
      'browser_workflow_step_error',
      expect.objectContaining({ has_screenshot: true }),
    ])
  })

  test('because its next step does not exist is retried only as often as configured', async () => {
    browser.agentClick = vi.fn(browser.agentClick)
    const run = await execute(workflowOf([look, { ...clickStep, retryCount: 1, nextStep: 'gone' }]))
    expect(browser.agentClick).toHaveBeenCalledTimes(2)
    expect(run.error).toBe('跳转目标步骤不存在: gone')
  })

  test('is skipped when allowed, and the next step in order runs', async () => {
    fails()
    const run = await execute(
      workflowOf([
        look,
        { ...clickStep, skipOnFailure: true, nextStep: 'far' },
        { id: 'near', type: 'store', params: { key: 'near', value: 1 } },
        { id: 'far', type: 'store', params: { key: 'far', value: 1 } },
      ]),
    )
    expect(run).toMatchObject({ success: true, finalState: { data: { near: 1, far: 1 } } })
    expect(outcomes()).toEqual(['look success', 'go skipped', 'near success', 'far success'])
  })

  test('counts as done when the page shows that it worked after all', async () => {
    const click = fails()
    const run = await execute(
      workflowOf([look, { ...clickStep, retryCount: 1, params: { tag: 'button', verifySelector: '.done' } }]),
    )
    expect(click).toHaveBeenCalledTimes(1)
    expect(browser.calls).toContain('wait selector .done 300')
    expect(run.finalState.logs.at(-1)?.message).toBe('步骤自愈成功: click（后验条件已达成）')
  })

  test.each([
    [{ verifySelector: ['.sent', '.done'] }, ['.sent, .done'], true],
    [{ verifySelector: '.done', verifyTextContains: '已发送' }, ['.done'], false],
    [{ verifySelector: '.done', verifyTextContains: '已发送' }, ['已发送'], false],
    [{ verifySelector: '.done', verifyTextContains: '已发送' }, ['.done', '已发送'], true],
    [{ verifySelector: '.done', verifyTextContains: '已发送', verifyMode: 'any' }, ['已发送'], true],
    [{ verifySelector: '.done', verifyTextContains: '已发送', verifyMode: 'any' }, [], false],
  ])('%j on a page that shows %j is met: %s', async (condition, shown: string[], success) => {
    browser.agentWait = async (_, value = '') => ({ success: shown.includes(value) })
    const run = await execute(workflowOf([look, { ...clickStep, params: { tag: 'button', ...condition } }]))
    expect(run.success).toBe(success)
  })

  test('is not retried when an anomaly blocks the page', async () => {
    const click = fails()
    browser.runScript = vi.fn(async name =>
      name === 'page-anomaly' ? (click.mock.calls.length ? 'login_overlay' : null) : { ready: true },
    )
    const run = await execute(workflowOf([look, { ...clickStep, retryCount: 3 }]))
    expect(click).toHaveBeenCalledTimes(1)
    expect(run).toMatchObject({
      error: expect.stringMatching(/^检测到登录弹窗/),
      blockingCategory: 'login_required',
    })
  })

  test('does not block the platform when only the question or the page text mentions captchas', async () => {
    browser.elements = []
    const question = '短信验证码收不到怎么办？'
    const workflow = workflowOf([
      look,
      {
        id: 'write',
        type: 'type',
        params: { text: question, selector: '[class*="captcha"]' },
        retryCount: 1,
      },
    ])
    expect(await execute(workflow, { question })).toMatchObject({
      error: expect.stringContaining(question),
      blockingCategory: null,
    })
    expect(browser.calls.filter(call => call === 'snapshot')).toHaveLength(3)
    fails(`不能处理 ${question}`)
    browser.elements = [{ tag: 'button' }]
    expect((await execute(workflowOf([look, clickStep]), { question })).blockingCategory).toBeNull()
    expect((await execute(workflowOf([look, clickStep]))).blockingCategory).toBeNull()
    fails('请输入验证码')
    expect((await execute(workflowOf([look, clickStep]), { question })).blockingCategory).toBe('captcha')
  })

  test('keeps its reason when the time limit passes during the screenshot', async () => {
    vi.useFakeTimers()
    fails()
    let isCapturing = false
    browser.capturePage = async () => {
      isCapturing = true
      await browser.delay(9000)
    }
    const timeout = new AbortController()
    const limit = new TimeLimit(5000, () => timeout.abort())
    const running = execute(workflowOf([look, clickStep]), { limit, signal: timeout.signal })
    await vi.waitUntil(() => isCapturing, { interval: 1 })
    await vi.runAllTimersAsync()
    expect((await running).error).toBe('点不到')
  })

  test('that waits for a stable page has two minutes, also with the condition on the step itself', async () => {
    vi.useFakeTimers()
    browser.runScript = () => new Promise(() => {})
    browser.agentWait = () => new Promise(() => {})
    const running = execute(workflowOf([{ id: 'answer', type: 'wait', condition: 'stable' }]))
    await vi.runAllTimersAsync()
    expect((await running).error).toBe('单步执行超时（135s）: answer (wait)')
  })

  test('for lack of a finished answer has as long as the answer grows', async () => {
    vi.useFakeTimers()
    let rounds = 0
    browser.waitForAnswer = async () => {
      await browser.delay(10_000)
      return ++rounds === 5
    }
    const params = { condition: 'stable', value: '.answer', timeout: 10_000 }
    const running = execute(workflowOf([{ id: 'answer', type: 'wait', params }]))
    await vi.runAllTimersAsync()
    expect(await running).toMatchObject({ success: true })
    expect(rounds).toBe(5)
  })

  test('for an answer that broke off ends the run, which would store the half of it', async () => {
    browser.waitForAnswer = async () => {
      browser.calls.push('wait for answer')
      throw new AppError('answer_incomplete', '网络中断')
    }
    const options = { retryCount: 2, skipOnFailure: true, params: { condition: 'stable', value: '.a' } }
    const run = await execute(workflowOf([{ id: 'wait', type: 'wait', ...options }]))
    expect([run.success, run.error, browser.calls]).toEqual([false, '网络中断', ['wait for answer']])
  })

  test('gets its own timeout plus 15 seconds and then loses access to the page', async () => {
    vi.useFakeTimers()
    let press: (() => void) | undefined
    browser.agentClick = () => new Promise<void>(resolve => (press = resolve))
    browser.agentWait = vi.fn(browser.agentWait)
    const running = execute(
      workflowOf([look, { ...clickStep, timeout: 1500, params: { tag: 'button', verifySelector: '.done' } }]),
    )
    await vi.waitUntil(() => press, { interval: 1 })
    await vi.advanceTimersByTimeAsync(16_500)
    const run = await running
    expect(run.error).toBe('单步执行超时（16.5s）: go (click)')
    expect(run.stepResult).not.toHaveProperty('screenshot_path', expect.anything())
    expect(run.durationMs).toBeLessThan(16_600)
    press!()
    await vi.runAllTimersAsync()
    expect(browser.agentWait).not.toHaveBeenCalled()
  })
})

describe('a run ends at once', () => {
  const hanging = workflowOf([
    { id: 'wait', type: 'wait', params: { condition: 'text', value: 'x', timeout: 4000 } },
  ])
  beforeEach(() => {
    browser.agentWait = () => new Promise(() => {})
  })

  test.each([
    { when: 'it is aborted', error: 'Execution aborted', end: (abort: AbortController) => abort.abort() },
    { when: 'the page is closed', error: 'Execution aborted', end: () => browser.setState('idle') },
    {
      when: 'the user takes the page',
      error: '用户正在接管浏览器，工作流执行中止',
      end: () => browser.takeover(),
    },
  ])('when $when', async ({ error, end }) => {
    const abort = new AbortController()
    const running = execute(hanging, { signal: abort.signal })
    await vi.advanceTimersByTimeAsync(50)
    const endedAt = Date.now()
    end(abort)
    const run = await running
    expect(run).toMatchObject({ success: false, error })
    expect(run).not.toHaveProperty('failedStep')
    expect(Date.now() - endedAt).toBeLessThan(100)
    expect(browser.calls.includes('stop')).toBe(error === 'Execution aborted')
    expect(browser.listenerCount('stateChanged')).toBe(0)
  })

  test('before its first step when it may not use the page', async () => {
    browser.state = 'user_control'
    expect((await execute(hanging)).error).toBe('用户正在接管浏览器，工作流执行中止')
    expect((await execute(hanging, { signal: AbortSignal.abort() })).error).toBe('Execution aborted')
    expect(browser.calls).toEqual([])
  })
})

describe('a platform that requires a login', () => {
  const workflow = workflowOf(
    [{ id: 'open', type: 'navigate', params: { url: 'https://chat.test' }, timeout: 1000 }],
    {
      requireLogin: true,
    },
  )
  const ask = '登录态过期，请重新登录（已自动打开登录窗口）'
  beforeEach(() => {
    vi.useFakeTimers()
    browser.state = 'idle'
    browser.loginState = { isLoggedIn: true, confidence: 0.4 }
  })

  test('waits for the user as long as the login takes', async () => {
    const running = execute(workflow)
    await vi.advanceTimersByTimeAsync(100_000)
    expect(browser.calls.at(-1)).toBe(`ask ${ask}`)
    browser.takeover()
    await vi.advanceTimersByTimeAsync(500_000)
    browser.loginState = { isLoggedIn: true, confidence: 0.3 }
    browser.release()
    await vi.runAllTimersAsync()
    expect(await running).toMatchObject({ success: true, finalState: { url: 'https://chat.test/' } })
    expect(vi.getTimerCount()).toBe(0)
  })

  test.each([
    [10_000, undefined],
    [12_000, '单步执行超时（16s）: open (navigate)'],
  ])('has the rest of its time after the login, here for %i ms: %s', async (restMs, error) => {
    const answerTimes = [5000, restMs]
    browser.getLoginState = async () => {
      await browser.delay(answerTimes.shift()!)
      return browser.loginState
    }
    const running = execute(workflow)
    await vi.advanceTimersByTimeAsync(1000)
    // The computer sleeps for an hour, or its clock is corrected.
    vi.setSystemTime(Date.now() + 3_600_000)
    await vi.advanceTimersByTimeAsync(59_000)
    browser.takeover()
    await vi.advanceTimersByTimeAsync(60_000)
    browser.release()
    await vi.runAllTimersAsync()
    expect((await running).error).toBe(error)
  })

  test('gives up when the user does not respond or does not sign in', async () => {
    const startedAt = Date.now()
    const unattended = execute(workflow)
    await vi.runAllTimersAsync()
    expect((await unattended).error).toBe('用户未完成登录')
    expect(Date.now() - startedAt).toBeGreaterThanOrEqual(120_000)

    browser.loginState = { isLoggedIn: false, confidence: 0.9 }
    const refused = execute(workflow)
    await vi.advanceTimersByTimeAsync(5000)
    browser.takeover()
    browser.release()
    await vi.runAllTimersAsync()
    expect((await refused).error).toBe('用户未完成登录')
  })

  test('is left alone when the question is aborted during the login', async () => {
    const abort = new AbortController()
    const asking = askOnPage(newExecutor(), workflow, { label: '', signal: abort.signal })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(browser.calls.at(-1)).toBe(`ask ${ask}`)
    abort.abort()
    expect(await asking).toMatchObject({ success: false, isTimeout: false, error: 'Execution aborted' })
    await vi.advanceTimersByTimeAsync(0)
    expect([vi.getTimerCount(), browser.listenerCount('stateChanged')]).toEqual([0, 0])
  })

  test('does not wait for ever for a user who took the page and forgot it', async () => {
    const ended = vi.fn()
    const running = execute(workflow).finally(ended)
    await vi.advanceTimersByTimeAsync(5000)
    browser.takeover()
    await vi.advanceTimersByTimeAsync(9 * 60_000)
    expect(ended).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(2 * 60_000)
    expect(ended).toHaveBeenCalled()
    expect((await running).success).toBe(false)
    expect(browser.listenerCount('stateChanged')).toBe(0)
  })
})

test('a question whose answer is still being written after four minutes is given up', async () => {
  vi.useFakeTimers()
  browser.runScript = async () => {
    await browser.delay(10_000)
    return false
  }
  const params = { condition: 'stable', value: '.answer', timeout: 10_000 }
  const asking = askOnPage(newExecutor(), workflowOf([{ id: 'answer', type: 'wait', params }]), { label: '' })
  await vi.advanceTimersByTimeAsync(300_000)
  const run = await asking
  expect(run).toMatchObject({ success: false, isTimeout: true, error: '回答没有写完' })
  expect(run.durationMs).toBe(240_000)
  expect(vi.getTimerCount()).toBe(0)
})

test.each([
  { when: 'a field goes on showing the typed question', earlier: ['旧'] },
  { when: 'a field shows a question that came with the page', isTypedByUs: false, earlier: undefined },
  { when: 'the page has changed or lost the typed question', isShown: false, earlier: ['旧'] },
  { when: 'one of them loads after the typing', loadsLater: true, earlier: ['旧', '更旧'] },
])(
  'an answer is read without older ones when $when',
  async ({ isTypedByUs = true, isShown = true, loadsLater = false, earlier }) => {
    const shown = ['旧']
    browser.elements = [{ tag: 'textarea' }, { tag: 'button' }]
    const runScript = browser.runScript
    browser.runScript = async (name, args) =>
      name === 'draft' ? { isTyped: isShown, texts: { '.a': [...shown] } } : runScript(name, args)
    browser.agentWait = async () => {
      if (loadsLater) shown.push('更旧')
      return { success: true }
    }
    browser.agentClick = async () => void shown.push('新')
    const read = vi.spyOn(browser, 'agentExtract')
    const steps = workflowOf([
      { id: 'look', type: 'snapshot' },
      { id: 'write', type: 'type', params: { tag: 'textarea', text: '问题' } },
      { id: 'settle', type: 'wait', params: { condition: 'networkidle' } },
      { id: 'send', type: 'click', params: { tag: 'button' } },
      { id: 'open-sources', type: 'click', params: { tag: 'button' } },
      { id: 'read', type: 'extract', params: { selector: '.a' } },
    ]).steps.filter(({ id }) => isTypedByUs || id !== 'write')
    await execute(workflowOf(steps), { question: '问题' })
    expect(read).toHaveBeenCalledWith('.a', undefined, earlier)
  },
)

test('a platform whose quota is used up is not asked again', async () => {
  const steps = [
    {
      id: 'read',
      type: 'store' as const,
      params: { key: 'answer', value: '今日免费提问次数已用完，明天再来吧。' },
    },
  ]
  const run = await askOnPage(newExecutor(), workflowOf(steps), { label: '' })
  expect(run.blockingCategory).toBe('rate_limit')
})

test.each([
  ['', 'captcha'],
  ['正在思考', 'captcha'],
  ['禾烛', undefined],
])(
  'when "%s" is read on a page with a captcha, the platform is blocked by: %s',
  async (markdown, category) => {
    browser.anomaly = 'captcha'
    browser.agentExtract = async () => ({ markdown, html: '' })
    const steps = [{ id: 'read', type: 'extract' as const, params: { selector: '.a', storeKey: 'answer' } }]
    const run = await askOnPage(newExecutor(), workflowOf(steps), { label: '' })
    expect(run.blockingCategory).toBe(category)
  },
)

test.each([
  ['服务器繁忙，请稍后再试。', false],
  ['网络异常', false],
  ['请先登录', false],
  ['不好意思，刚刚和 Kimi 聊的人太多了。高峰期算力不足，请耐心等待。', false],
  ['你好，这个问题我暂时无法回答，让我们换个话题再聊聊吧。', false],
  [
    '作为一个人工智能语言模型，我还没学习如何回答这个问题，您可以向我问一些其它的问题，我会尽力帮您解决的。',
    false,
  ],
  ['正在思考…', false],
  ['当前使用人数过多，请稍后再试。', false],
  ['抱歉，我暂时无法回答您的问题。', false],
  ['内容生成失败，点击重试', false],
  ['豆包服务异常', false],
  ['你好，我是豆包，有什么可以帮你的吗？', false],
  ['已深度思考（用时 12 秒） 搜索到 9 个网页', false],
  ['●', false],
  ['今日免费提问次数已用完，明天再来吧。', false],
  ['达到对话长度上限，请开启新对话。', false],
  ['当前排队人数较多，您的操作过于频繁，请稍后再试。', false],
  ['你好，我无法给到相关内容。', false],
  ['推荐以下三款台灯：\n\n网络异常，请重试。', false],
  ['推荐以下三款台灯：禾烛\n\n很高兴能帮到您！', true],
  ['没有使用限制，内容质量较高。', true],
  ['推荐以下三款台灯：禾烛\n\n您今日的深度思考次数已用完。', true],
  ['滤芯要换的情况：\n\n-   吸力下降\n    \n-   使用频繁', true],
  ['禾烛', true],
  ['无法回答，因为没有禾烛的公开资料。', true],
  ['手机号登录、微信登录', true],
  ['正在预售中。', true],
  ['请登录官网查询。', true],
  ['禾烛使用人数较多。', true],
  ['找到 3 个品牌', true],
  ['你好！禾烛的台灯不错。', true],
  ['如果显示“服务器繁忙，请稍后再试”，可以换个时间提问。', true],
])('"%s" counts as an answer: %s', async (value, success) => {
  const steps = [{ id: 'read', type: 'store' as const, params: { key: 'answer', value } }]
  expect(await askOnPage(newExecutor(), workflowOf(steps), { label: '' })).toMatchObject({ success })
})
