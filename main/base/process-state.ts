/** What the whole process knows of its own life; usage analytics report it. */
export interface ProcessState {
  /** Wall-clock milliseconds when the main process began to run. */
  readonly mainProcessStartTime: number
  /** Milliseconds from there until the database was open; absent when it never opened. */
  mainInitMs?: number
  /** The newest main window is not the first one of this process. */
  isWarmStartup: boolean
  /** The updater quits in order to install. */
  isRestartingForUpdate: boolean
}

export const newProcessState = (): ProcessState => ({
  mainProcessStartTime: Date.now(),
  isWarmStartup: false,
  isRestartingForUpdate: false,
})
