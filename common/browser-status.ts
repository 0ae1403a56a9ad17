export type BrowserState = 'idle' | 'opening' | 'agent_control' | 'user_control'

export interface ViewportSize {
  width: number
  /** 0: the container's own height. */
  height: number
}

/** What the embedded page is doing; the same record answers a request and travels in every broadcast. */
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

/** The brand whose scheduled run holds the embedded page. */
export interface BrowserOccupancyInfo {
  brandId: string
  brandName: string
  triggerSource: 'cron_job'
  phase: 'running'
}
