import { expect, test } from 'vitest'
import { formatEstimatedPublishDuration, formatMediaPublishDuration } from './publish-duration'

test.each([
  [0, 0, '以媒体实际出稿为准'],
  [3000, 3600, '1小时内'],
  [4000, 4000, '约1小时'],
  [5400, 5400, '约2小时'],
  [86_400, 86_400, '约24小时'],
  [129_600, 129_600, '约2天'],
  [0, 7200, '当天 ~ 2小时'],
  [1800, 7200, '1小时内 ~ 2小时'],
  [7200, 259_200, '2小时 ~ 3天'],
])('%i to %i seconds read %s', (min, max, expected) => {
  expect(formatEstimatedPublishDuration(min, max)).toBe(expected)
})

test.each([
  [{ avg_publish_time_seconds: 7200, publication_time_label: '秒出' }, '约2小时'],
  [{ publication_time_label: ' 秒出 ', publication_time_code: 24 }, '秒出'],
  [{ publication_time_label: ' ', publication_time_code: '24' }, '当天出稿'],
  [{ publication_time_code: 3 }, '以媒体实际出稿为准'],
  [{ publication_time_code: 12 }, '约12小时'],
  [{ publication_time_code: 49 }, '2天以上'],
  [undefined, '以媒体实际出稿为准'],
])('a news medium with %j reads %s', (news_detail, expected) => {
  const medium = { code: 'a', name: '甲', price: '1.00', resource_kind: 'news' as const, news_detail }
  expect(formatMediaPublishDuration(medium)).toBe(expected)
})
