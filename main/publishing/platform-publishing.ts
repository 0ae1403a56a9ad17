import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import type { WindowEvents } from '../../common/ipc/events'
import type { UnfinishedPost } from '../../common/platform-publish'
import type { Partition } from '../../runtime/types'
import { log } from '../base/log'
import { AppSettingsRepo } from '../db/app-settings-repo'
import type { MediaPayments } from './media/payments'
import { followMovedDocuments } from './moved-documents'
import { PlatformPublishService, type Dependencies as ServiceDependencies } from './platform-publish-service'
import { PublishContextProvider } from './publish-context-provider'
import { PublishMcpClient } from './publish-mcp-client'
import { MCP_SERVER_ENTRY } from './publish-server'
import { UnfinishedPosts } from './unfinished-posts'

export type PlatformPublishing = ReturnType<typeof createPlatformPublishing>

interface Dependencies extends Pick<ServiceDependencies, 'records' | 'onPlatforms'> {
  db: Database
  appPath: string
  userDataDir: string
  partition: Pick<Partition, 'cookies'>
  payments: Pick<MediaPayments, 'follow'>
  onUnfinishedPostsChanged(posts: UnfinishedPost[]): void
}

export function createPlatformPublishing({
  db,
  appPath,
  userDataDir,
  partition,
  payments,
  onUnfinishedPostsChanged,
  ...dependencies
}: Dependencies) {
  const client = new PublishMcpClient(join(appPath, MCP_SERVER_ENTRY))
  const context = new PublishContextProvider(userDataDir, partition)
  const unfinishedPosts = new UnfinishedPosts(new AppSettingsRepo(() => db), onUnfinishedPostsChanged)
  const service = new PlatformPublishService({ client, context, unfinishedPosts, ...dependencies })

  /** Starts the publishing server and lists its platforms. Logs a failure, since the next call tries again. */
  async function start() {
    try {
      await client.start()
    } catch (error) {
      return log.error('[index] Failed to start publish MCP client:', error)
    }
    await service
      .listPlatforms()
      .catch(error => log.error('[index] Failed to load initial platform domains:', error))
  }

  /** Lets posts, records, covers and payments follow renamed documents. Never throws. */
  function follow(change: WindowEvents['knowledge:moved']) {
    try {
      unfinishedPosts.follow(change)
      const newDocIds = followMovedDocuments(db, context.getKnowledgeRoot(change.brandId), change)
      payments.follow(change.brandId, newDocIds)
    } catch (error) {
      log.error('[PlatformPublishing] Publications of moved documents keep their old paths:', error)
    }
  }

  return { client, service, unfinishedPosts, start, follow }
}
