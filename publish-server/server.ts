import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import {
  checkAuthSchema,
  type PublishLoginState,
  type PublishPlatformMeta,
  syncArticleSchema,
} from '../common/platform-publish'
import type { Platform } from './platforms'
import { forgetPictures } from './received-pictures'
import { syncArticle } from './sync-article'

const asResult = (value: unknown) => ({ content: [{ type: 'text' as const, text: JSON.stringify(value) }] })

export function createPublishServer(platforms: readonly Platform[]) {
  const server = new McpServer({ name: 'velmora-publish-server', version: '1.0.0' })
  const findAdapter = (code: string) => platforms.find(platform => platform.code === code)?.adapter

  server.registerTool('list_platforms', { description: 'Lists the content platforms.' }, () =>
    asResult(
      platforms.map(({ adapter, ...meta }): PublishPlatformMeta => ({ ...meta, supported: !!adapter })),
    ),
  )
  server.registerTool(
    'check_auth',
    { description: 'Asks a platform who the cookies belong to.', inputSchema: checkAuthSchema },
    async ({ platformCode, cookies }) => {
      const username = await findAdapter(platformCode)?.findUsername(cookies)
      return asResult({ loggedIn: username !== undefined, username } satisfies PublishLoginState)
    },
  )
  server.registerTool(
    'sync_article',
    { description: 'Posts an article and returns one result per platform.', inputSchema: syncArticleSchema },
    async request => {
      try {
        return asResult(await syncArticle(request, platforms))
      } finally {
        forgetPictures([request.content, ...request.coverImages])
      }
    },
  )
  return server
}
