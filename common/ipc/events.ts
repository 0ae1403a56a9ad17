import type { AgentAppEvent, StreamMessage } from '../agent/messages'
import type { BrowserOccupancyInfo, BrowserStatus } from '../browser-status'
import type { AnalysisQueue } from '../insights'
import type { EntryMove } from '../knowledge-path'
import type { PublishProgress, UnfinishedPost } from '../platform-publish'
import type { SearchProgress } from '../platform-search'
import type { PublishStatusChange } from '../publish-records'
import type { DiskSpaceStatus, UpdateStatus } from './requests-system'

export type RunPhase = 'queuing' | 'running' | 'finished' | 'aborted'

/** All events that the main process sends to the window, by channel, with their payloads. */
export interface WindowEvents {
  'auth:deep-link-callback': { code: string; state: string }
  'window:close-request': undefined
  'updates:status': UpdateStatus
  'system:disk-space-alert': Omit<DiskSpaceStatus, 'name' | 'path'>
  'browser:statusChanged': BrowserStatus
  'browser:takeoverRequested': { reason: string }
  'browser:navigationChanged': { url: string; title: string; favicon?: string }
  'browser:webviewCrashed': { reason: string }
  'browser:authChanged': { platform: string; domain: string; removed: boolean }
  'browser:occupancyChanged': BrowserOccupancyInfo | null
  'urlfetch:mount': { requestId: string; url: string }
  'urlfetch:unmount': { requestId: string }
  'brand-files:changed': { brandId: string; eventType: 'rename' | 'change'; filename: string }
  /** The user, here or in another program, moved, renamed or deleted files or folders. */
  'knowledge:moved': { brandId: string; moves: EntryMove[] }
  'media-delivery:status-changed': PublishStatusChange[]
  /** An order was paid, but the checkout has closed before it could say so. */
  'media-delivery:paid-order-found': { articleTitle: string; mediaCount: number }
  'article-publishes:changed': { brandId: string }
  'search:progress-changed': SearchProgress[]
  'analysis:queue-checked': AnalysisQueue
  'cron:runPhaseChanged': { threadId: string; phase: RunPhase }
  'agent:app-event': AgentAppEvent
  'agent-transport:stream-chunk': StreamMessage
  'platformPublish:progress': PublishProgress
  'platformPublish:unfinishedChanged': UnfinishedPost[]
}
