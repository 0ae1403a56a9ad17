import { accountRequests } from './requests-accounts'
import { agentRequests } from './requests-agent'
import { answerRequests } from './requests-answers'
import { brandRequests, scheduledRunRequests } from './requests-brands'
import { browserRequests } from './requests-browser'
import { brandWatchRequests, fileRequests } from './requests-files'
import { insightRequests } from './requests-insights'
import { exportRequests, importRequests, knowledgeRequests, remoteParserRequests } from './requests-knowledge'
import { mediaDeliveryRequests } from './requests-media-delivery'
import { platformPublishRequests } from './requests-platform-publish'
import { publishRecordRequests } from './requests-publish-records'
import { searchRequests } from './requests-search'
import { systemRequests } from './requests-system'
import { dialogRequests, windowRequests } from './requests-window'

/** All requests from the window to the main process, by channel. */
export const requests = {
  ...windowRequests,
  ...dialogRequests,
  ...systemRequests,
  ...accountRequests,
  ...fileRequests,
  ...brandWatchRequests,
  ...knowledgeRequests,
  ...importRequests,
  ...remoteParserRequests,
  ...exportRequests,
  ...brandRequests,
  ...scheduledRunRequests,
  ...answerRequests,
  ...insightRequests,
  ...publishRecordRequests,
  ...mediaDeliveryRequests,
  ...browserRequests,
  ...searchRequests,
  ...agentRequests,
  ...platformPublishRequests,
}

export type Requests = typeof requests
export type RequestChannel = keyof Requests
