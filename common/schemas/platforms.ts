import type { StoredRecord } from './forms'

/** An AI platform that can be asked questions. */
export interface AiPlatform extends StoredRecord {
  code: string
  name: string
  site_url: string | null
  icon_url: string | null
  description: string | null
  /** Whether the platform is searched through its web page or through the service. */
  execution_mode: 'browser' | 'server_api'
  /** 1 while the service offers the platform. */
  is_active: number
}

export interface TrackablePlatform extends Omit<AiPlatform, 'description'> {
  isAvailable: boolean
}
