import { expect, test, vi } from 'vitest'
import type { DomainContext } from './handlers'
import { createPublishHandlers } from './publishing'

test.each([
  'content/a.md',
  'knowledge/content/a.md',
  '/knowledge/content/a.md',
  '\\knowledge\\content/a.md',
  './knowledge//content\\a.md',
])('the agent can name an article %s, which is published at once', async filePath => {
  const publishFromKnowledge = vi.fn(async () => [])
  const handlers = createPublishHandlers({
    auditLogger: { log() {} },
    publishing: { listPlatforms: async () => [], publishFromKnowledge },
  })
  const payload = { brandId: 'b', filePath, platforms: ['zhihu'] }
  await handlers['platformPublish:publish'](payload, {} as DomainContext)
  expect(publishFromKnowledge).toHaveBeenCalledWith(
    expect.objectContaining({
      filePath: 'knowledge/content/a.md',
      options: { publishDirectly: true },
      onlyIfChanged: true,
    }),
  )
})
