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

/** Requests through which the page takes part in closing the window and sends its log lines. */
export const windowRequests = {
  'window:setAgentRunning': request(z.object({ running: z.boolean() }), {
    args: ['running'],
    raw: true,
  }).returns<void>(),
  /** Tells whether the page holds text that is not in its file yet. */
  'window:setUnsavedText': request(z.object({ isUnsaved: z.boolean() }), {
    args: ['isUnsaved'],
    raw: true,
  }).returns<void>(),
  /** Tells that the page is handling a close request, which may take as long as the user needs. */
  'window:acceptCloseRequest': request(nothing, { raw: true }).returns<void>(),
  'window:confirmClose': request(nothing, { raw: true }).returns<void>(),
  'window:cancelClose': request(nothing, { raw: true }).returns<void>(),
  /** The bridge uses this channel to relay the page's console output to the daily log. */
  'window:log': request(
    z.object({ level: z.enum(['error', 'warn', 'info', 'verbose', 'debug']), text: z.string() }),
    { raw: true },
  ).returns<void>(),
}

/** Requests for native dialogs, the window's size and restarting. */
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
