import { toast } from 'sonner'
import type { WindowEvents } from '../../common/ipc/events'
import { desktopAPI, isDesktopMode } from '../bridge'
import { text } from '../texts'

const t = text('common')

/** Warns when the disk with the user's data is running out of space. Returns a function that stops watching. */
export function watchDiskSpace(): (() => void) | undefined {
  if (!isDesktopMode()) return
  const stop = desktopAPI.system.onDiskSpaceAlert((_, alert) => show(alert))
  desktopAPI.system
    .getDiskSpaceStatus()
    .then(folders => folders.filter(({ level }) => level !== 'SAFE').forEach(show))
    .catch(error => console.error('[App] Failed to get disk space status:', error))
  return stop
}

function show({ level, titleKey, messageKey, freeMB }: WindowEvents['system:disk-space-alert']) {
  const isCritical = level === 'CRITICAL'
  toast[isCritical ? 'error' : 'warning'](t(titleKey, titleKey), {
    id: titleKey,
    description: t(messageKey, messageKey, { freeMB }),
    duration: isCritical ? 10_000 : 5000,
    action: { label: t('common.gotIt', '我知道了'), onClick() {} },
  })
}
