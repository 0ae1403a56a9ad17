// The records that the window, the main process and the publishing server exchange.
import { z } from 'zod'
import type { KnowledgePath } from './knowledge-path'

export interface PublishPlatformMeta {
  code: string
  name: string
  icon?: string
  /** The cookies for this address are the ones that the publishing server receives. */
  loginUrl: string
  /** The platform's cookie domain. */
  host?: string
  supported: boolean
  /** Posts become public only after the platform's review. */
  needsReview?: boolean
}

export interface PublishLoginState {
  loggedIn: boolean
  username?: string
}

export interface PublishPlatformResult {
  platformCode: string
  success: boolean
  /** The account under which the article appears. */
  username?: string
  publishUrl?: string
  previewUrl?: string
  platformArticleId?: string
  type?: 'published' | 'draft'
  /** The article is only visible once the platform has reviewed it. */
  isInReview?: boolean
  error?: { code: string; message: string }
  /** The reply to the post was lost, so the article may be online although `success` is false. */
  mayBePosted?: boolean
  imageFailures?: { source: string; message: string }[]
  /** Added by the main process once the post is recorded. */
  publishRecordId?: string
}

/** An article that was sent to a platform and whose outcome is not known yet. */
export interface UnfinishedPost {
  id: string
  brandId: string
  filePath: KnowledgePath
  title: string
  platformCode: string
  platformName: string
  loginUrl: string
  /** If false, the application ended or the reply was lost, and the article may be online without a record. */
  isRunning: boolean
}

export interface PublishProgress {
  platformCode: string
  stage: 'auth' | 'image_upload' | 'publish' | 'done'
  /** A fraction from 0 to 1. */
  percent: number
  message?: string
}

const cookies = z.array(
  z.strictObject({ name: z.string(), value: z.string(), domain: z.string(), path: z.string() }),
)
export type PublishCookie = z.infer<typeof cookies>[number]

export const publishOptionsSchema = z.object({ publishDirectly: z.boolean().optional() })
export type PublishOptions = z.infer<typeof publishOptionsSchema>

export const checkAuthSchema = z.object({ platformCode: z.string(), cookies })

export const syncArticleSchema = z.object({
  title: z.string(),
  /** Markdown, with local images inlined as data URIs. */
  content: z.string(),
  tags: z.array(z.string()),
  /** Data URIs. */
  coverImages: z.array(z.string()),
  platforms: z.array(z.object({ code: z.string(), cookies })),
  options: publishOptionsSchema.optional(),
})
export type SyncArticleArguments = z.infer<typeof syncArticleSchema>
