import { create } from 'zustand'
import type { UpdateStatus } from '../../common/ipc/requests-system'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

const ERROR_DELAY_MS = 800

interface UpdateStore extends UpdateStatus {
  /** Takes a status that the main process announced. */
  setStatus(status: UpdateStatus): void
  /** Asks the main process for the current one. Never fails. */
  syncStatus(): Promise<void>
}

/** What the updater is doing, as far as the window shows it. */
export const useUpdateStore = create<UpdateStore>()(set => {
  let pendingError: ReturnType<typeof setTimeout>
  const apply = ({ status, version, percent, error, notes }: UpdateStatus) =>
    set({ status, version, percent, error, notes })
  return {
    status: 'idle',

    // A failed check is often followed by one that succeeds at once: then nobody should read of it.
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
