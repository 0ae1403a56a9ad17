import { platformPublishRequests } from '../../common/ipc/requests-platform-publish'
import type { IpcRegistry } from '../../runtime/types'
import type { PlatformPublishing } from '../publishing/platform-publishing'
import { registerRequests } from './register'

export function registerPlatformPublishHandlers(
  ipc: Pick<IpcRegistry, 'handle'>,
  { service, unfinishedPosts }: PlatformPublishing,
) {
  registerRequests(ipc, platformPublishRequests, {
    'platformPublish:listPlatforms': () => service.listPlatforms(),
    'platformPublish:checkAuth': ({ platformCode }) => service.checkAuth(platformCode),
    'platformPublish:publish': publication => service.publishFromKnowledge(publication),
    'platformPublish:listUnfinished': () => unfinishedPosts.list(),
    'platformPublish:forgetUnfinished': ({ ids }) => unfinishedPosts.forget(ids),
  })
}
