import type { Database } from 'better-sqlite3'
import { log } from '../../base/log'
import type { Broadcast } from '../../base/window-events'
import { GeoArticlePublishesRepo } from '../../db/geo-article-publishes-repo'
import { ArticlePublishService } from './article-publish-service'
import { ArticleCitationMatcher } from './citation-matcher'
import { MediaDeliverySyncClient } from './order-sync-client'
import { PublishStatusChecker } from './status-checker'

export type PublishRecords = ReturnType<typeof createPublishRecords>

interface Dependencies {
  db: Database
  userDataDir: string
  broadcast: Broadcast
  /** Creates the records of orders whose payment the window did not see. */
  settlePayments(): Promise<void>
}

/** Creates the services that record published articles, follow them until they are online and count their citations. */
export function createPublishRecords({ db, userDataDir, broadcast, settlePayments }: Dependencies) {
  const announceChange = (brandId: string) => broadcast('article-publishes:changed', { brandId })
  const matcher = new ArticleCitationMatcher(db, announceChange)
  const service = new ArticlePublishService(db, matcher, announceChange)
  const checker = new PublishStatusChecker({
    records: new GeoArticlePublishesRepo(db),
    service,
    syncClient: new MediaDeliverySyncClient(userDataDir),
    broadcast,
    settlePayments,
  })
  return {
    matcher,
    service,
    checker,
    /** Logs a failure instead of throwing; the migration then runs again at the next start. */
    async migrateIfDue() {
      try {
        if (matcher.shouldMigrate()) await matcher.migrateAll()
      } catch (error) {
        log.error('[ArticleCitationMatcher] Migration failed:', error)
      }
    },
  }
}
