import { z } from 'zod'
import { nothing } from './guards'
import { request } from './request'

const filters = z.array(z.object({ name: z.string(), extensions: z.array(z.string()) }))

export interface ChosenFile {
  path: string
  name: string
  size: number
  mtime?: string
}

/** What the page tells of itself: its part in closing, and its log lines. */
export const windowRequests = {
  'window:setAgentRunning': request(z.object({ running: z.boolean() }), {
    args: ['running'],
    raw: true,
  }).returns<void>(),
  'window:confirmClose': request(nothing, { raw: true }).returns<void>(),
  'window:cancelClose': request(nothing, { raw: true }).returns<void>(),
  /** The page's console, relayed into the daily log by the bridge itself. */
  'window:log': request(
    z.object({ level: z.enum(['error', 'warn', 'info', 'verbose', 'debug']), text: z.string() }),
    { raw: true },
  ).returns<void>(),
}

/** What the window lets its user do beside its page: dialogs, its size, a fresh start. */
export const dialogRequests = {
  'window:startDragging': request(nothing).returns<void>(),
  'window:toggleMaximize': request(nothing).returns<void>(),
  'app:relaunch': request(nothing).returns<void>(),
  'app:reloadWindow': request(nothing).returns<void>(),

  'dialog:openDirectory': request(nothing).returns<string | null>(),
  'dialog:confirm': request(z.object({ message: z.string(), kind: z.string().optional() }), {
    args: ['message', 'kind'],
  }).returns<boolean>(),
  'dialog:openFiles': request(z.object({ filters: filters.optional() }).optional(), {
    args: ['filters'],
  }).returns<ChosenFile[] | null>(),
  'dialog:saveFile': request(z.object({ sourcePath: z.string(), defaultName: z.string() })).returns<{
    canceled: boolean
    filePath?: string
  }>(),
}
