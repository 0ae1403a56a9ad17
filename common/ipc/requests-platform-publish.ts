import { z } from 'zod'
import {
  type PublishLoginState,
  type PublishPlatformMeta,
  type PublishPlatformResult,
  publishOptionsSchema,
  type UnfinishedPost,
} from '../platform-publish'
import { brandId, knowledgePath, nothing, requiredText } from './guards'
import { request } from './request'

/** Publishing on the user's own accounts at content platforms. */
export const platformPublishRequests = {
  'platformPublish:listPlatforms': request(nothing).returns<PublishPlatformMeta[]>(),
  'platformPublish:checkAuth': request(
    z.object({ platformCode: requiredText('平台 code 无效') }),
  ).returns<PublishLoginState>(),
  'platformPublish:publish': request(
    z.object({
      brandId,
      filePath: knowledgePath,
      platforms: z.array(z.string()),
      options: publishOptionsSchema.optional(),
      coverImageNames: z.array(z.string()).optional(),
    }),
  ).returns<PublishPlatformResult[]>(),
  'platformPublish:listUnfinished': request(nothing).returns<UnfinishedPost[]>(),
  'platformPublish:forgetUnfinished': request(z.object({ ids: z.array(z.string()) })).returns<void>(),
}
