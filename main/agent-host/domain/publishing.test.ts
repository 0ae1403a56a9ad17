import { expect, test, vi } from 'vitest'
import type { DomainContext } from './handlers'
import { createPublishHandlers } from './publishing'

test.each([
  'content/a.md',
  'knowledge/content/a.md',
  '/knowledge/content/a.md',
  '\\knowledge\\content/a.md',
  './knowledge//content\\a.md',
])(
  'the agent can name an article %s and a platform by its name, and the article is published at once',
  async filePath => {
    const publishFromKnowledge = vi.fn(async () => [])
    const handlers = createPublishHandlers({
      auditLogger: { log() {} },
      publishing: { listPlatforms: async () => [{ code: 'zhihu', name: '知乎' }], publishFromKnowledge },
    })
    const payload = { brandId: 'b', filePath, platforms: ['知乎', 'sohu'] }
    await handlers['platformPublish:publish'](payload, {} as DomainContext)
    expect(publishFromKnowledge).toHaveBeenCalledWith(
      expect.objectContaining({
        filePath: 'knowledge/content/a.md',
        platforms: ['zhihu', 'sohu'],
        options: { publishDirectly: true },
        onlyIfChanged: true,
      }),
    )
  },
)
