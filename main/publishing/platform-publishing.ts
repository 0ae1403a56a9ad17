import { join } from 'node:path'
import type { Partition } from '../../runtime/types'
import { log } from '../base/log'
import { PlatformPublishService, type Dependencies as ServiceDependencies } from './platform-publish-service'
import { PublishContextProvider } from './publish-context-provider'
import { PublishMcpClient } from './publish-mcp-client'
import { MCP_SERVER_ENTRY } from './publish-server'

interface Dependencies extends Pick<ServiceDependencies, 'records' | 'onPlatforms'> {
  appPath: string
  userDataDir: string
  partition: Pick<Partition, 'cookies'>
}

export function createPlatformPublishing({ appPath, userDataDir, partition, ...dependencies }: Dependencies) {
  const client = new PublishMcpClient(join(appPath, MCP_SERVER_ENTRY))
  const context = new PublishContextProvider(userDataDir, partition)
  const service = new PlatformPublishService({ client, context, ...dependencies })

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

  return { client, service, start }
}
