import { beforeEach, describe, expect, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import type { StepType } from '../../../common/schemas/workflows'
import { TestBrowser, workflowOf } from '../testing'
import { WorkflowExecutor } from '../workflows/workflow-executor'

let browser: TestBrowser

beforeEach(() => {
  vi.useFakeTimers()
  browser = new TestBrowser()
  browser.elements = [
    { tag: 'button', text: '发送' },
    { tag: 'textarea', placeholder: '问点什么' },
  ]
  return () => void vi.useRealTimers()
})

/** Runs the step after a snapshot. Returns its calls to the page, what it added to the run's state, and its error. */
async function run(type: StepType, params: Record<string, unknown>) {
  const steps = [
    { id: 'look', type: 'snapshot' as const },
    { id: 'step', type, params },
  ]
  const running = new WorkflowExecutor({
    browserHost: browser.asHost,
    accountId: 'account',
    userDataDir: '/data',
    track() {},
  }).execute(workflowOf(steps))
  let hasEnded = false
  void running.finally(() => (hasEnded = true))
  while (!hasEnded) await vi.advanceTimersByTimeAsync(100)
  const { error, finalState } = await running
  const { workflow, logs, currentStepId, snapshot, scrollPosition, question, error: _, ...state } = finalState
  const calls = browser.calls.slice(browser.calls.indexOf('page-outline') + 1)
  return { calls: calls.filter(call => !/^(capture|snapshot)/.test(call)), state, error }
}

test.each<[StepType, object, string[], object?]>([
  ['click', { textMatch: '发送' }, ['click-readiness', 'click 1']],
  ['type', { tag: 'textarea', text: '你好' }, ['type 2 你好']],
  ['type', { tag: 'textarea', text: '你好', mode: 'insert' }, ['insert 2 你好']],
  ['press_key', { key: 'Enter', tag: 'textarea' }, ['press Enter 2']],
  ['press_key', { key: 'Escape' }, ['press Escape undefined']],
  ['press_key', { key: 'Enter', ref: '7', verifySelector: '.a' }, ['press Enter 7', 'wait selector .a 5000']],
  ['scroll', {}, ['scroll down 500']],
  ['scroll', { direction: 'up', amount: 90 }, ['scroll up 90']],
  ['resize', { width: 400 }, ['resize 400 undefined'], { viewportSize: { width: 400, height: 0 } }],
  ['resize', { width: 400, height: 300 }, ['resize 400 300'], { viewportSize: { width: 400, height: 300 } }],
  ['wait', { condition: 'time', timeout: 5 }, ['wait time 1000']],
  ['wait', { condition: 'time', timeout: 90_000 }, ['wait time 60000']],
  ['wait', { condition: 'networkidle' }, ['wait networkidle 10000']],
  ['wait', { condition: 'text', value: '好', timeout: 2000 }, ['wait text 好 2000']],
  ['wait', { condition: 'selector', value: '.a' }, ['wait selector .a 3000']],
  ['wait', { condition: 'stable', value: '.a' }, ['content-stable', 'continue-answer']],
  [
    'extract',
    { selector: '.a' },
    [],
    { extractedContent: 'text of .a', data: { extractedContent: 'text of .a' } },
  ],
  [
    'extract',
    { selector: '.a', extractType: 'html', storeKey: 'page' },
    [],
    { extractedContent: '<p>.a</p>', data: { page: '<p>.a</p>' } },
  ],
])('%s %j does on the page: %j', async (type, params, calls, state = {}) => {
  expect(await run(type, params as Record<string, unknown>)).toEqual({
    calls,
    state: { data: {}, ...state },
    error: undefined,
  })
})

test.each<[StepType, object, string]>([
  [
    'click',
    { textMatch: '删除' },
    'click 步骤未找到元素: {"textMatch":"删除"}。页面可见文本摘要: "页面文字"',
  ],
  ['click', { textMatch: '发送', verifyTextContains: '好' }, '但页面中未出现预期元素 "好"'],
  ['type', { tag: 'input', text: '你好' }, 'type 步骤未找到元素'],
  ['type', { tag: 'textarea', text: '你好', verifySelector: '.a' }, '(verifySelector=".a")'],
  [
    'press_key',
    { key: 'Enter', verifySelector: ['.a', '.b'], verifyTextContains: '好', verifyMode: 'any' },
    '发送按键 "Enter"，但页面未出现预期状态 (verifySelector=".a, .b" 或 verifyTextContains="好")',
  ],
  ['wait', { condition: 'text', value: '好', timeout: 2000 }, '等待超时（2000ms）: condition=text, value=好'],
  ['wait', { condition: 'text', value: '好', timeout: 8000 }, '等待超时（8000ms）: condition=text, value=好'],
  ['resize', { width: 319 }, 'width >= 320'],
  ['resize', { width: 320, height: 239 }, 'height >= 240'],
  ['extract', { selector: ['.a', '.b'] }, '仅支持 references 模式'],
])('%s %j on a page that never shows what is wanted fails: %s', async (type, params, error) => {
  browser.agentWait = async () => ({ success: false })
  expect((await run(type, params as Record<string, unknown>)).error).toContain(error)
})

test('a button that stays disabled is clicked after two seconds', async () => {
  browser.runScript = async name => (name === 'click-readiness' ? { found: true, ready: false } : undefined)
  const startedAt = Date.now()
  expect((await run('click', { tag: 'button' })).error).toBeUndefined()
  expect(browser.calls.at(-1)).toBe('click 1')
  expect(Date.now() - startedAt).toBeGreaterThanOrEqual(2000)
  expect(Date.now() - startedAt).toBeLessThan(3000)
})

test('a change of the clock does not end a wait', async () => {
  let attempts = 0
  browser.agentWait = async () => {
    vi.setSystemTime(Date.now() + 3_600_000)
    return { success: ++attempts === 3 }
  }
  expect((await run('wait', { condition: 'text', value: '好' })).error).toBeUndefined()
})

test('a network that never falls quiet does not end the run', async () => {
  browser.agentWait = async () => ({ success: false })
  expect((await run('wait', { condition: 'networkidle' })).error).toBeUndefined()
})

test('a takeover step lasts until the user hands the page back', async () => {
  const startedAt = Date.now()
  const running = run('takeover', { reason: '请验证' })
  await expect.poll(() => Date.now()).toBeGreaterThan(startedAt + 10 * 60_000)
  expect(browser.calls.at(-1)).toBe('ask 请验证')
  browser.takeover()
  browser.release()
  expect((await running).state).toMatchObject({ url: 'https://chat.test/done', title: '完成' })
})

describe('the sources of an answer', () => {
  const source = { link: 'https://a.test/', title: '一' }
  /** Opens the list with two clicks, and finds sources only for the second selector. */
  const openPage = () => {
    const scripts: unknown[] = []
    let folded = 2
    browser.runScript = async (name, args: any) => {
      if (name === 'page-anomaly' || name === 'page-outline') return null
      scripts.push([name, args])
      if (name === 'expand-by-text') return folded-- > 0
      if (name === 'references' && args.selector !== '.b')
        throw new AppError('internal', '脚本执行失败', {
          error: `Error: No references in ${args.selector}\n    at <anonymous>:1:1`,
        })
      return [source]
    }
    return scripts
  }

  test('are read from the first selector that has any, after the list has been opened', async () => {
    const scripts = openPage()
    const extractFields = { title: { selector: 'h3' } }
    const { state, error } = await run('extract', {
      extractType: 'references',
      selector: ['.a', '.b', '.c'],
      extractFields,
      expandSelectors: ['.more'],
      expandTexts: ['展开'],
      storeKey: 'sources',
    })
    expect([state.data, error]).toEqual([{ sources: [source] }, undefined])
    expect(scripts).toEqual([
      ['expand-by-selector', { selectors: ['.more'] }],
      ...Array(3).fill(['expand-by-text', { texts: ['展开'] }]),
      ['references', { selector: '.a', extractFields }],
      ['references', { selector: '.b', extractFields }],
    ])
  })

  test.each([
    ['.a', 'No references in .a'],
    [
      ['.a', '.c'],
      '(.a → .c) 均未提取到引用来源。各候选错误: ".a": No references in .a | ".c": No references in .c',
    ],
    [[], 'selector 为空数组'],
  ])('that are missing for %j are an error', async (selector, error) => {
    openPage()
    expect((await run('extract', { extractType: 'references', selector })).error).toContain(error)
  })

  test('do not keep an endless list open for ever', async () => {
    const scripts = openPage()
    const { runScript } = browser
    browser.runScript = async (name, args) => {
      await runScript(name, args)
      return name === 'page-anomaly' ? null : [source]
    }
    await run('extract', { extractType: 'references', selector: '.b', expandTexts: ['展开'] })
    expect(scripts.length).toBeLessThan(20)
  })
})
