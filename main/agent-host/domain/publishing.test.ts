import { expect, test, vi } from 'vitest'
import type { DomainContext } from './handlers'
import { createPublishHandlers } from './publishing'

test('a document is published under the path that the window uses for it', async () => {
  const publishFromKnowledge = vi.fn(async () => [])
  const handlers = createPublishHandlers({
    auditLogger: { log() {} },
    publishing: { listPlatforms: async () => [], publishFromKnowledge },
  })
  const payload = { brandId: 'b', filePath: 'knowledge/content/a.md', platforms: ['zhihu'] }
  await handlers['platformPublish:publish'](payload, {} as DomainContext)
  expect(publishFromKnowledge).toHaveBeenCalledWith(expect.objectContaining({ filePath: 'content/a.md' }))
})
