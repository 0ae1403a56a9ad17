/** Facts about the life cycle of this process, reported in usage analytics. */
export interface ProcessState {
  /** The time at which the main process started, in epoch milliseconds. */
  readonly mainProcessStartTime: number
  /** Milliseconds from the process start until the database was open. Absent if it never opened. */
  mainInitMs?: number
  /** True when the current main window is not the first one of this process. */
  isWarmStartup: boolean
  /** True while the application is quitting to install an update. */
  isRestartingForUpdate: boolean
}

export const newProcessState = (): ProcessState => ({
  mainProcessStartTime: Math.round(performance.timeOrigin),
  isWarmStartup: false,
  isRestartingForUpdate: false,
})
