import { join } from 'node:path'
import { expect, test } from 'vitest'
import { formatAnomalyError } from './anomalies'
import { classifyBlockingAnomaly, formatCircuitBreakerSkipReason, quotingError } from './blocking-failures'
import { generateScreenshotPath, toVirtualPath } from './failure-pictures'
import { groupFailureReports, type WorkflowFailureReport } from './failure-reports'
import { resolvePlatformCode } from './platform-code'
import { workflowOf } from './testing'

test.each([
  ['检测到验证码/人机验证页面，需要用户手动完成验证', 'captcha'],
  ['验证码之后账号已被封禁', 'account_banned'],
  ['RATE_LIMITED', 'rate_limit'],
  ['Login_Overlay', 'login_required'],
  [new Error('a CAPTCHA'), 'captcha'],
  ['页面处于未知异常状态', null],
  ['执行超时（240s）: doubao/1', null],
  [quotingError`等待超时: value=${'验证码'}`, null],
  [' ', null],
  [null, null],
  [undefined, null],
])('%s is classified as %s', (error, category) => {
  expect(classifyBlockingAnomaly(error)).toBe(category)
})

test('every message for the agent is classified like the page state that it describes', () => {
  const kinds = [
    'login_page',
    'login_iframe',
    'login_overlay',
    'captcha',
    'rate_limit',
    'account_banned',
    '?',
  ]
  expect(kinds.map(kind => classifyBlockingAnomaly(formatAnomalyError(kind)))).toEqual([
    'login_required',
    'login_required',
    'login_required',
    'captcha',
    'rate_limit',
    'account_banned',
    null,
  ])
  expect(formatCircuitBreakerSkipReason('account_banned', '问')).toMatch(
    /已跳过后续执行（首个触发问题: 问）$/,
  )
  expect(formatCircuitBreakerSkipReason('account_banned', '')).toMatch(/已跳过后续执行$/)
})

test('reports of the same failure are merged, regardless of the question', () => {
  const report = (questionId: string, questionContent: string, error: string): WorkflowFailureReport => ({
    workflowId: 'w',
    brandId: 'b',
    accountId: 'a',
    userDataDir: '',
    executionId: questionId,
    platformCode: 'kimi',
    questionId,
    questionContent,
    error,
  })
  const quoted = '他说"好"'
  const reports = [
    report('1', quoted, `未找到 {"text":${JSON.stringify(quoted)}}，${quoted}: kimi/1`),
    report('2', '别的问题', '未找到 {"text":"别的问题"}，别的问题: kimi/2'),
    report('3', '别的问题', '另一种失败'),
  ]
  const [merged, single] = groupFailureReports(reports)
  expect(merged).toEqual({
    ...reports[0],
    error: '未找到 {"text":"〈问题〉"}，〈问题〉（同类失败共 2 个：1、2，已合并上报）',
  })
  expect(single).toBe(reports[2])

  const many = Array.from({ length: 12 }, (_, i) => report(`q${i}`, '', `${'长'.repeat(3000)}: kimi/q${i}`))
  const [{ error }] = groupFailureReports(many)
  expect(error).toHaveLength(2000)
  expect(error).toMatch(/（同类失败共 12 个：q0、q1、q2、q3、q4、q5、q6、q7、q8、q9等，已合并上报）$/)
})

test('failure screenshots stay inside their folder', () => {
  const names = { executionId: '../运行', stepId: 'a/b' }
  expect(generateScreenshotPath('/p', names)).toBe(join('/p', '______a_b.png'))
  expect(generateScreenshotPath('/p', { stepId: 'a' })).toMatch(/^[/\\]p[/\\]screenshot_\d+_\w{8}\.png$/)
  expect(toVirtualPath('C:\\p\\sub\\a.png', 'C:\\p')).toBe('/screenshots/sub/a.png')
  expect(() => toVirtualPath('/other/a.png', '/p')).toThrow(
    'Screenshot path is outside screenshot directory: /other/a.png',
  )
})

test.each([
  [' DeepSeek ', {}, 'deepseek'],
  [undefined, { platform_code: 'KIMI' }, 'kimi'],
  [' ', { platform_code: null, id: 'x_doubao', name: '千问' }, 'doubao'],
  [undefined, { platform_code: null, targetUrl: 'https://www.Tongyi.com/' }, 'qwen'],
  [undefined, { platform_code: '' }, 'common'],
])('platform code: %j, %j', (given, fields, code) => {
  expect(resolvePlatformCode(workflowOf([], fields), given)).toBe(code)
})
