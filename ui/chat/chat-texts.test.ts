import { afterEach, expect, test, vi } from 'vitest'
import { encodeAttachedTagPath } from './attached-path'
import { formatMessageTime } from './message-time'
import { extractTaskTitle, extractTitle } from './titles'

test.each([
  ['\n# 品牌 诊断报告\n正文', '品牌'],
  ['## 没有空格而且很长的标题文字', '没有空格而且很长的标'],
  ['请先读取品牌画像，然后分析竞品的差异', '请先读取品牌画像，然后分析竞品'],
  [' \n ', ''],
])('the task %j is titled %s', (task, title) => {
  expect(extractTaskTitle(task)).toBe(title)
})

test.each([
  ['看看  <attachment path="knowledge/a.md">[文件: a]</attachment> 这篇', '看看 这篇'],
  ['<attachment path="knowledge/%E5%8F%B0%E7%81%AF.md#L3">[文件: 台灯]</attachment>', '台灯.md#L3'],
  ['<context>不要</context>', ''],
  ['一'.repeat(40), '一'.repeat(30)],
])('the conversation that begins with %s is titled %s', (message, title) => {
  expect(extractTitle(message)).toBe(title)
})

test.each([
  ['/brands/b1/knowledge/报告 1.md#L3', 'knowledge/%E6%8A%A5%E5%91%8A%201.md#L3'],
  ['knowledge/C# 入门.md#L3~L7', 'knowledge/C%23%20%E5%85%A5%E9%97%A8.md#L3~L7'],
  ['', ''],
])('the chip of %s has the path %s', (path, encoded) => {
  expect(encodeAttachedTagPath(path)).toBe(encoded)
})

afterEach(() => vi.useRealTimers())

test.each([
  ['2026-03-10T11:59:30', '刚刚'],
  ['2026-03-10T13:00:00', '刚刚'],
  ['2026-03-10T11:55:00', '5 分钟前'],
  ['2026-03-10T00:30:00', '11 小时前'],
  ['2026-03-09T23:59:00', '昨天 23:59'],
  ['2026-03-08T09:05:00', '前天 09:05'],
  ['2026-02-09T12:00:00', '29 天前'],
  ['2026-01-29T12:00:00', '2026-01-29'],
])('at noon on 10 March, %s is shown as %s', (time, shown) => {
  vi.useFakeTimers({ now: new Date('2026-03-10T12:00:00') })
  expect(formatMessageTime(time)).toBe(shown)
})
