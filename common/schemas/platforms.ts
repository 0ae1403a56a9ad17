import type { StoredRecord } from './forms'

/** An AI platform that questions can be put to. */
export interface AiPlatform extends StoredRecord {
  code: string
  name: string
  site_url: string | null
  icon_url: string | null
  description: string | null
  /** Asked through its web page, or by the service. */
  execution_mode: 'browser' | 'server_api'
  /** 1 while the service offers the platform. */
  is_active: number
}

export interface TrackablePlatform extends Omit<AiPlatform, 'description'> {
  isAvailable: boolean
}
