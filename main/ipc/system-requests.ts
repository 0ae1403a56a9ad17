import { systemRequests } from '../../common/ipc/requests-system'
import type { IpcRegistry } from '../../runtime/types'
import type { DiskSpaceMonitorService } from '../system/free-space'
import type { PowerSaveBlockerManager } from '../system/keep-awake'
import type { TrackingManager } from '../telemetry/tracking-manager'
import type { UpdateManager } from '../updates/update-manager'
import { registerRequests } from './register'

interface SystemServices {
  tracking: TrackingManager
  updates: UpdateManager
  keepAwake: PowerSaveBlockerManager
  freeSpace: DiskSpaceMonitorService
}

export function registerSystemRequests(
  ipc: IpcRegistry,
  { tracking, updates, keepAwake, freeSpace }: SystemServices,
) {
  registerRequests(ipc, systemRequests, {
    'tracking:track': ({ name, properties }) => tracking.track(name, properties),
    'tracking:identify': ({ profileId, traits }) => tracking.identify(profileId, traits),
    'tracking:clear': () => tracking.clear(),
    'updates:check': () => updates.checkForUpdates(),
    'updates:getStatus': () => updates.getStatus(),
    'updates:restartAndInstall': () => updates.restartAndInstall(),
    'powersave:getEnabled': () => ({ enabled: keepAwake.getEnabled() }),
    'powersave:setEnabled': async ({ enabled }) => {
      await keepAwake.setEnabled(enabled)
      return { enabled: keepAwake.getEnabled() }
    },
    'system:getDiskSpaceStatus': () => freeSpace.getDiskSpaceStatus(),
  })
}
