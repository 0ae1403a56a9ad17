export type BrowserState = 'idle' | 'opening' | 'agent_control' | 'user_control'

export interface ViewportSize {
  width: number
  /** A height of 0 means the container's own height. */
  height: number
}

/** The status of the embedded page. It is both the reply to a status request and the payload of every broadcast. */
export interface BrowserStatus {
  state: BrowserState
  url: string
  title: string
  partition: string
  viewportOverride: ViewportSize | null
  /** Present while automation asks the user to take the page over. */
  takeoverRequested?: true
  takeoverReason?: string
}

/** The brand whose scheduled run is using the embedded page. */
export interface BrowserOccupancyInfo {
  brandId: string
  brandName: string
  triggerSource: 'cron_job'
  phase: 'running'
}
