import { create } from 'zustand'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

interface PreventSleepStore {
  enabled: boolean
  loading: boolean
  initialized: boolean
  /** Reads the setting from the main process, once for the life of the page. */
  init(): Promise<void>
  setEnabled(enabled: boolean): Promise<void>
}

/** Mirrors the keep-awake setting. `enabled` only ever holds what the main process has confirmed. */
export const usePreventSleepStore = create<PreventSleepStore>()((set, get) => ({
  enabled: false,
  loading: true,
  initialized: false,

  async init() {
    if (get().initialized) return
    set({ initialized: true })
    try {
      set(unwrapIpcResult(await desktopAPI.powerSave.getEnabled()))
    } catch (error) {
      console.error('Failed to read the keep-awake setting:', error)
    }
    set({ loading: false })
  },

  setEnabled: async enabled => set(unwrapIpcResult(await desktopAPI.powerSave.setEnabled(enabled))),
}))
