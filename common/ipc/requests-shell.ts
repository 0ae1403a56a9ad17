import { z } from 'zod'
import type { UpdateFeed } from '../update-feed'
import { brandId, nothing, requiredText } from './guards'
import { request } from './request'

const account = z.object({ accountId: z.string().optional() }).optional()
const path = z.object({ path: z.string() })
const filters = z.array(z.object({ name: z.string(), extensions: z.array(z.string()) }))
const freshToken = z.object({
  token: requiredText('Token is required'),
  accountId: z.string().default('default'),
})

export interface FileInformation {
  exists: true
  name: string
  size: number
  mtime: string
  birthtime: string
  isFile: boolean
  isDirectory: boolean
  fullPath: string
}

export interface FolderEntry {
  name: string
  kind: 'dir' | 'file'
  /** Relative to the materials folder, with "/" as separator. */
  relPath: string
}

export interface ChosenFile {
  path: string
  name: string
  size: number
  mtime?: string
}

export interface JobTool {
  name: string
  path: string
  createdAt: string
  size: number
}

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

export const shellRequests = {
  'tracking:track': request(
    z.object({
      name: requiredText('Event name is required'),
      properties: z.record(z.string(), z.unknown()).optional(),
    }),
    { args: ['name', 'properties'] },
  ).returns<void>(),
  'tracking:identify': request(
    z.object({
      profileId: requiredText('profileId is required'),
      traits: z.record(z.string(), z.unknown()).optional(),
    }),
    { args: ['profileId', 'traits'] },
  ).returns<void>(),
  'tracking:clear': request(nothing).returns<void>(),

  'auth:setSessionCredentials': request(
    z.object({
      token: requiredText('Token is required'),
      refreshToken: requiredText('RefreshToken is required'),
      accountId: requiredText('Valid accountId is required (must not be "default")'),
    }),
    { perMinute: 10 },
  ).returns<void>(),
  'auth:setAccessToken': request(freshToken, { perMinute: 10, args: ['token', 'accountId'] }).returns<void>(),
  'auth:setRefreshToken': request(freshToken, {
    perMinute: 10,
    args: ['token', 'accountId'],
  }).returns<void>(),
  'auth:getAccessToken': request(account, { args: ['accountId'], unwrapped: true }).returns<string | null>(),
  'auth:getRefreshToken': request(account, { args: ['accountId'], unwrapped: true }).returns<string | null>(),
  'auth:clearAccessToken': request(account, { args: ['accountId'] }).returns<void>(),
  'auth:clearRefreshToken': request(account, { args: ['accountId'] }).returns<void>(),
  'auth:deduplicatedRefreshAccessToken': request(account, { args: ['accountId'], unwrapped: true }).returns<
    string | null
  >(),
  'auth:openWebLogin': request(
    z.object({
      loginPageUrl: z.url({ protocol: /^https?$/ }),
      state: z.string().optional(),
      codeChallenge: z.string().optional(),
    }),
    { args: ['loginPageUrl', 'state', 'codeChallenge'] },
  ).returns<{ state: string }>(),

  'brands:watch': request(z.object({ brandId }), { args: ['brandId'] }).returns<void>(),
  'brands:unwatch': request(nothing).returns<void>(),
  'brands:saveLogo': request(z.object({ brandId, dataUrl: z.string().nullish() }), {
    args: ['brandId', 'dataUrl'],
  }).returns<void>(),
  'brands:getLogo': request(z.object({ brandId }), { args: ['brandId'] }).returns<string | null>(),

  'fs:listDirChildren': request(z.object({ relDir: z.string(), hideDot: z.boolean().optional() }), {
    args: ['relDir', 'hideDot'],
  }).returns<FolderEntry[]>(),
  'localfiles:exists': request(path, { args: ['path'] }).returns<boolean>(),
  'localfiles:readInfo': request(path, { args: ['path'] }).returns<FileInformation>(),
  'localfiles:readText': request(path, { args: ['path'] }).returns<string>(),
  'localfiles:readBinary': request(path, { args: ['path'] }).returns<{ dataUrl: string; mime: string }>(),
  'localfiles:writeText': request(path.extend({ content: z.string() }), {
    args: ['path', 'content'],
  }).returns<{
    success: true
  }>(),
  'localfiles:writeBinary': request(path.extend({ dataUrl: z.string() }), {
    args: ['path', 'dataUrl'],
  }).returns<{
    success: true
  }>(),
  'localfiles:delete': request(path, { args: ['path'] }).returns<{ success: true }>(),
  'localfiles:open': request(path, { args: ['path'] }).returns<true>(),
  'localfiles:showInFolder': request(path, { args: ['path'] }).returns<true>(),

  'tools:listJob': request(nothing).returns<JobTool[]>(),
  'tools:saveJob': request(z.object({ name: z.string(), content: z.string() }), {
    args: ['name', 'content'],
  }).returns<JobTool>(),
  'tools:deleteJob': request(z.object({ name: z.string() }), { args: ['name'] }).returns<void>(),
  'tools:listSystem': request(nothing).returns<[]>(),

  'window:startDragging': request(nothing).returns<void>(),
  'window:toggleMaximize': request(nothing).returns<void>(),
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

  'chat-index:read': request(z.object({ filePath: z.string() }), { args: ['filePath'] }).returns<unknown>(),
  'chat-index:write': request(z.object({ filePath: z.string(), data: z.unknown() }), {
    args: ['filePath', 'data'],
  }).returns<void>(),
  'workspace-store:read': request(z.object({ filePath: z.string() }), {
    args: ['filePath'],
  }).returns<unknown>(),
  'workspace-store:write': request(z.object({ filePath: z.string(), data: z.unknown() }), {
    args: ['filePath', 'data'],
  }).returns<void>(),

  'updates:check': request(nothing).returns<{
    available: boolean
    version?: string
    notes?: UpdateFeed['notes']
  }>(),
  'updates:getStatus': request(nothing).returns<UpdateStatus>(),
  'updates:restartAndInstall': request(nothing).returns<void>(),
  'app:relaunch': request(nothing).returns<void>(),
  'app:reloadWindow': request(nothing).returns<void>(),
  'powersave:getEnabled': request(nothing).returns<{ enabled: boolean }>(),
  'powersave:setEnabled': request(z.object({ enabled: z.boolean() }), { args: ['enabled'] }).returns<{
    enabled: boolean
  }>(),
  'system:getDiskSpaceStatus': request(nothing, { unwrapped: true }).returns<DiskSpaceStatus[]>(),
}
