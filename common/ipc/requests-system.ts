import { z } from 'zod'
import type { UpdateFeed } from '../update-feed'
import { nothing, requiredText } from './guards'
import { request } from './request'

const properties = z.record(z.string(), z.unknown()).optional()

export interface UpdateStatus {
  status: 'idle' | 'checking' | 'available' | 'up-to-date' | 'downloading' | 'downloaded' | 'error'
  version?: string
  notes?: string
  percent?: number
  error?: string
}

export interface DiskSpaceStatus {
  name: string
  path: string
  level: 'SAFE' | 'WARNING' | 'CRITICAL'
  freeMB: number
  titleKey: string
  messageKey: string
}

/** Application-wide requests: usage events, updates, keeping the display awake and disk space. */
export const systemRequests = {
  'tracking:track': request(z.object({ name: requiredText('Event name is required'), properties }), {
    args: ['name', 'properties'],
  }).returns<void>(),
  'tracking:identify': request(
    z.object({ profileId: requiredText('profileId is required'), traits: properties }),
    { args: ['profileId', 'traits'] },
  ).returns<void>(),
  'tracking:clear': request(nothing).returns<void>(),

  'updates:check': request(nothing).returns<{
    available: boolean
    version?: string
    notes?: UpdateFeed['notes']
  }>(),
  'updates:getStatus': request(nothing).returns<UpdateStatus>(),
  'updates:restartAndInstall': request(nothing).returns<void>(),

  'powersave:getEnabled': request(nothing).returns<{ enabled: boolean }>(),
  'powersave:setEnabled': request(z.object({ enabled: z.boolean() }), { args: ['enabled'] }).returns<{
    enabled: boolean
  }>(),
  'system:getDiskSpaceStatus': request(nothing, { unwrapped: true }).returns<DiskSpaceStatus[]>(),
}
