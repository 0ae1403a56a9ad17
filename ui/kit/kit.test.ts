import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { cn } from './cn'
import {
  formatBeijingTimestamp,
  formatCreatedAt,
  formatDate,
  formatNumber,
  formatWithDefault,
  toBeijingWallClock,
} from './format'
import { generatePaginationItems } from './pagination'

test.each([
  ['px-2', 'px-4', 'px-4'],
  ['text-body', 'text-caption', 'text-caption'],
  ['text-body', 'text-primary', 'text-body text-primary'],
  [
    'rounded-card shadow-menu',
    ['rounded-control', { 'shadow-dialog': true, hidden: false }],
    'rounded-control shadow-dialog',
  ],
])('cn(%s, %s)', (first, second, joined) => {
  expect(cn(first, second)).toBe(joined)
})

test.each([
  [4, 7, '1 2 3 4 5 6 7'],
  [3, 20, '1 2 3 4 5 … 20'],
  [4, 20, '1 … 3 4 5 … 20'],
  [17, 20, '1 … 16 17 18 … 20'],
  [18, 20, '1 … 16 17 18 19 20'],
  [25, 20, '1 … 16 17 18 19 20'],
  [0, 20, '1 2 3 4 5 … 20'],
  [4, 8, '1 … 3 4 5 … 8'],
  [1, 0, ''],
])('the page links on page %i of %i', (current, total, shown) => {
  expect(generatePaginationItems(current, total).join(' ').replaceAll('ellipsis', '…')).toBe(shown)
})

test('numbers and missing values', () => {
  expect([1234567.891, '42', 'n/a', '1284 次'].map(value => formatNumber(value))).toEqual([
    '1,234,567.891',
    '42',
    'n/a',
    '1,284',
  ])
  expect([formatWithDefault(0), formatWithDefault(''), formatWithDefault(12345, '%')]).toEqual([
    '0',
    '--',
    '12345%',
  ])
})

describe.each(['America/New_York', 'Asia/Shanghai', 'Asia/Kolkata'])('times on a computer in %s', zone => {
  const before = process.env.TZ
  beforeAll(() => {
    process.env.TZ = zone
  })
  afterAll(() => {
    process.env.TZ = before
  })

  test('are shown in Beijing time', () => {
    const shown = '2023-11-15 06:13:20'
    for (const time of [1700000000, '1700000000', 1700000000000])
      expect(formatBeijingTimestamp(time)).toBe(shown)
    const wallClock = (time: string | number) =>
      formatDate(toBeijingWallClock(new Date(time)), 'YYYY-MM-DD HH:mm:ss')
    expect(wallClock(1700000000000)).toBe(shown)
    // New York changes to daylight saving time between this time and its Beijing wall clock.
    expect(wallClock('2026-03-08T06:00:00Z')).toBe('2026-03-08 14:00:00')
    expect([formatBeijingTimestamp(0), formatBeijingTimestamp('')]).toEqual(['', ''])
  })

  test('a creation time shows in local time', () => {
    expect(formatCreatedAt('2026-01-02T03:04:05')).toBe('2026-01-02 03:04:05')
    expect([formatCreatedAt('soon'), formatCreatedAt(null)]).toEqual(['soon', '--'])
  })
})
