import type { TrackingEvent } from '../../../common/usage-events'
import { tracker } from '../../usage/tracker'
import type { PublishKnowledgeFile } from '../prepare-article'

export const trackPublishing = (
  event: TrackingEvent,
  { brandId, filePath }: PublishKnowledgeFile,
  action: string,
  properties?: Record<string, unknown>,
) => tracker.track(event, { action, brand_id: brandId, file_path: filePath, ...properties })
