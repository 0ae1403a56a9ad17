import { pick } from '../../common/ipc/request'
import { shellRequests } from '../../common/ipc/requests-shell'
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

const systemRequests = pick(
  shellRequests,
  'tracking:track',
  'tracking:identify',
  'tracking:clear',
  'updates:check',
  'updates:getStatus',
  'updates:restartAndInstall',
  'powersave:getEnabled',
  'powersave:setEnabled',
  'system:getDiskSpaceStatus',
)

/** What concerns the application as a whole: its usage events, updates, the display's sleep and the disk's space. */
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
