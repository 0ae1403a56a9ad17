import { answerRequests } from './requests-answers'
import { brandRequests } from './requests-brands'
import { browserRequests } from './requests-browser'
import { insightRequests } from './requests-insights'
import { shellRequests } from './requests-shell'

/** Every request of the window to the main process, by channel. */
export const requests = {
  ...shellRequests,
  ...brandRequests,
  ...answerRequests,
  ...insightRequests,
  ...browserRequests,
}

export type Requests = typeof requests
export type RequestChannel = keyof Requests
