import { expect, test } from 'vitest'
import { cronFieldsEqual, formatCronToReadable, parseCronExpression, readSchedule } from './cron-expression'

test.each([
  // The expression, how it is parsed, whether the editor can show it that way, and its readable text.
  ['* * * * *', { mode: 'minute', minuteInterval: 1 }, true, '每分钟'],
  ['*/1 * * * *', { mode: 'minute', minuteInterval: 1 }, true, '每1分钟'],
  ['*/0 * * * *', { mode: 'minute', minuteInterval: 5 }, false, '每0分钟'],
  ['0 */5 * * *', { mode: 'hour', hourInterval: 5 }, true, '每5小时'],
  ['0 15 * * *', { mode: 'daily', dailyTime: '15:00' }, true, '每天 15:00'],
  ['0  9 * * *', { mode: 'daily', dailyTime: '09:00' }, true, '0  9 * * *'],
  ['0 9,18 * * *', { mode: 'daily' }, false, '0 9,18 * * *'],
  ['0 * * * *', { mode: 'custom' }, false, '每小时'],
  ['30 * * * *', { mode: 'custom' }, false, '每小时的第30分钟'],
  ['*/15 9-18 * * *', { mode: 'custom' }, false, '*/15 9-18 * * *'],
  ['0 9 * * 1,3-5', { mode: 'weekly' }, false, '0 9 * * 1,3-5'],
  ['30 10 * * 5,1', { mode: 'weekly', weeklyDays: [5, 1], weeklyTime: '10:30' }, true, '周五、周一 10:30'],
  ['0 9 * * 2,3,4', { mode: 'weekly', weeklyDays: [2, 3, 4] }, true, '周二、周三、周四 09:00'],
  ['0 14 * * 1', { mode: 'weekly', weeklyDays: [1] }, true, '周一 14:00'],
  ['0 9 * * 1-5', { mode: 'weekly', weeklyDays: [1] }, false, '周一至周五 09:00'],
  ['0 9 * * 7', { mode: 'weekly', weeklyDays: [1] }, false, '0 9 * * 7'],
  ['5 8 15 * *', { mode: 'monthly', monthlyDay: 15, monthlyTime: '08:05' }, true, '每月15日 08:05'],
  ['0 9 1,15 * *', { mode: 'monthly', monthlyDay: 1 }, false, '每月1,15日 09:00'],
  ['0 9 1 6 *', { mode: 'monthly', monthlyDay: 1 }, false, '0 9 1 6 *'],
  ['0 9 */3 * *', { mode: 'custom' }, false, '每隔3天 09:00'],
  ['0 9 1 * 1-5', { mode: 'custom' }, false, '0 9 1 * 1-5'],
  ['', { mode: 'daily', dailyTime: '09:00' }, false, ''],
  ['* 9 * * *', { mode: 'custom' }, false, '* 9 * * *'],
  ['5 */2 * * *', { mode: 'custom' }, false, '5 */2 * * *'],
  ['0 */0 * * *', { mode: 'hour', hourInterval: 1 }, false, '每0小时'],
  ['*/5 * * 6 *', { mode: 'minute', minuteInterval: 5 }, false, '*/5 * * 6 *'],
  ['0 0 * * 0', { mode: 'weekly', weeklyDays: [0], weeklyTime: '00:00' }, true, '周日 00:00'],
  ['0 9 * * 0-6', { mode: 'weekly' }, false, '周日至周六 09:00'],
  ['0 9 * * 5-7', { mode: 'weekly' }, false, '0 9 * * 5-7'],
  ['0 9 * * 5-1', { mode: 'weekly' }, false, '0 9 * * 5-1'],
  ['0 23 31 * *', { mode: 'monthly', monthlyDay: 31, monthlyTime: '23:00' }, true, '每月31日 23:00'],
  ['0 9 L * *', { mode: 'monthly', monthlyDay: 1 }, false, '0 9 L * *'],
])('"%s" is parsed as %o', (expression, values, isEditable, readable) => {
  expect(parseCronExpression(expression)).toMatchObject(values)
  expect(readSchedule(expression).mode).toBe(isEditable ? values.mode : 'custom')
  expect(formatCronToReadable(expression)).toBe(readable)
})

test.each([
  ['00 09 * * 1,3', ' 0 9 * * 1,03', true],
  ['0 9 * * 1-5', '0 9 * * 1', true],
  ['0 9 * * 1,3', '0 9 * * 1', false],
  ['*/5 * * * *', '*/10 * * * *', false],
])('"%s" equals "%s": %s', (first, second, isEqual) => {
  expect(cronFieldsEqual(first, second)).toBe(isEqual)
})
