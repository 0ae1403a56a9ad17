import { expect, test } from 'vitest'
import type { BrowserHost } from '../../browser/browser-host'
import { PageGate } from '../../browser/page-gate'
import { OTHER_RUN } from '../../search/testing-searches'
import { createDispatcher } from './dispatcher'

const worker = { accountId: 'account', brandId: 'brand' }
const done = () => ({ data: 'done' })
const dispatch = createDispatcher({
  handlers: { browserClick: done, browserStatus: done, browserWait: done, 'cron:update': done },
  getBrowserHost: () => ({}) as BrowserHost,
  pageGate: new PageGate({ getOccupancy: () => OTHER_RUN, claimPage: async () => {} }),
  pushBrands() {},
})

test.each([
  ['browserClick', { ref: '1' }, '当前浏览器正被「砚光」的定时任务占用，无法使用。请稍后再试。'],
  ['browserClick', { ref: '1', triggerSource: 'cron_job' }, 'done'],
  ['browserStatus', {}, 'done'],
  ['browserClick', { ref: 'e1' }, 'ref 必须是来自 browser_snapshot 的数字字符串'],
  ['browserWait', { condition: 'text', value: ' ' }, '当 condition 为 "text" 时，value 必须是非空字符串'],
  [
    'browserWait',
    { condition: 'time', value: '2s' },
    '当 condition 为 "time" 时，value 必须是有效毫秒数字符串',
  ],
  ['cron:update', { task_id: '' }, 'task_id 不能为空; 至少需要提供一个需要更新的字段'],
  ['cron:update', { task_id: 'task', prompt: '' }, 'done'],
])('while a scheduled run holds the browser, %s %j gives %s', async (method, fields, reply) => {
  const request = { method, payload: { brandId: 'brand', ...fields } }
  const outcome = dispatch(worker, request, new AbortController().signal)
  expect(
    await outcome.then(
      ({ data }) => data,
      ({ message }) => message,
    ),
  ).toContain(reply)
})
