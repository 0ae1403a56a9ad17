import { expect, test, vi } from 'vitest'
import type { DomainContext } from './handlers'
import { createPublishHandlers } from './publishing'

test.each(['knowledge/content/a.md', '/knowledge/content/a.md'])(
  '%s is published under the path that the window uses for it',
  async filePath => {
    const publishFromKnowledge = vi.fn(async () => [])
    const handlers = createPublishHandlers({
      auditLogger: { log() {} },
      publishing: { listPlatforms: async () => [], publishFromKnowledge },
    })
    const payload = { brandId: 'b', filePath, platforms: ['zhihu'] }
    await handlers['platformPublish:publish'](payload, {} as DomainContext)
    expect(publishFromKnowledge).toHaveBeenCalledWith(expect.objectContaining({ filePath: 'content/a.md' }))
  },
)
