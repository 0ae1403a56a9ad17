import { z } from 'zod'
import type { BrowserOccupancyInfo, BrowserStatus } from '../browser-status'
import { nothing } from './guards'
import { request } from './request'

export const browserRequests = {
  'browser:close': request(
    z.object({ preserveIfUserControl: z.boolean().optional() }).optional(),
  ).returns<void>(),
  'browser:navigate': request(z.object({ url: z.string() })).returns<void>(),
  'browser:goBack': request(nothing).returns<void>(),
  'browser:goForward': request(nothing).returns<void>(),
  'browser:takeover': request(nothing).returns<void>(),
  'browser:release': request(nothing).returns<void>(),
  'browser:getStatus': request(nothing).returns<BrowserStatus>(),
  'browser:getOccupancy': request(nothing).returns<BrowserOccupancyInfo | null>(),
  'browser:registerWebview': request(z.object({ webContentsId: z.int() })).returns<void>(),
  'browser:unregisterWebview': request(nothing).returns<void>(),
  'browser:updateContainerBounds': request(
    z.object({ left: z.number(), width: z.number(), height: z.number() }),
  ).returns<void>(),
  'browser:cdpCommand': request(
    z.object({ method: z.string(), params: z.record(z.string(), z.unknown()).optional() }),
  ).returns<unknown>(),
  'browser:openWindow': request(z.object({ url: z.string(), title: z.string().optional() })).returns<{
    windowId: number
  }>(),
  'browser:closeWindow': request(z.object({ windowId: z.int() })).returns<void>(),
}
