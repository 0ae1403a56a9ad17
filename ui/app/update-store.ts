import { create } from 'zustand'
import type { UpdateStatus } from '../../common/ipc/requests-system'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

const ERROR_DELAY_MS = 800

interface UpdateStore extends UpdateStatus {
  /** True while the downloaded version is being unpacked, which can take a minute. */
  isInstalling: boolean
  /** Applies a status that the main process announced. */
  setStatus(status: UpdateStatus): void
  /** Fetches the current status from the main process. Never throws. */
  syncStatus(): Promise<void>
}

/** The updater's status as shown in the window. */
export const useUpdateStore = create<UpdateStore>()(set => {
  let pendingError: ReturnType<typeof setTimeout>
  const apply = ({ status, version, percent, error, notes }: UpdateStatus) =>
    set({ status, version, percent, error, notes })
  return {
    status: 'idle',
    isInstalling: false,

    // A failed check is often followed immediately by a successful one, in which case the failure is not shown.
    setStatus(status) {
      clearTimeout(pendingError)
      if (status.status === 'error') pendingError = setTimeout(apply, ERROR_DELAY_MS, status)
      else apply(status)
    },

    async syncStatus() {
      try {
        const status = unwrapIpcResult(await desktopAPI.updates.getStatus())
        clearTimeout(pendingError)
        if (status) apply(status)
      } catch (error) {
        console.error('Failed to sync update status:', error)
      }
    },
  }
})
