import { platformPublishRequests } from '../../common/ipc/requests-platform-publish'
import type { IpcRegistry } from '../../runtime/types'
import type { PlatformPublishService } from '../publishing/platform-publish-service'
import { registerRequests } from './register'

export function registerPlatformPublishHandlers(
  ipc: Pick<IpcRegistry, 'handle'>,
  service: PlatformPublishService,
) {
  registerRequests(ipc, platformPublishRequests, {
    'platformPublish:listPlatforms': () => service.listPlatforms(),
    'platformPublish:checkAuth': ({ platformCode }) => service.checkAuth(platformCode),
    'platformPublish:publish': publication => service.publishFromKnowledge(publication),
  })
}
