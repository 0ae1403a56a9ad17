import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

/** The AI platforms. A failure is shown, reported and thrown. */
export const platformsApi = {
  /** Most recently updated first. */
  list: async () => unwrapIpcResult(await desktopAPI.platforms.list()),
  /** Ordered by code, each with its availability. */
  listTrackable: async () => unwrapIpcResult(await desktopAPI.platforms.listTrackable()),
}
