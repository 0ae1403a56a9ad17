import { browserRequests } from './requests-browser'
import { shellRequests } from './requests-shell'

/** Every request of the window to the main process, by channel. */
export const requests = {
  ...shellRequests,
  ...browserRequests,
}

export type Requests = typeof requests
export type RequestChannel = keyof Requests
