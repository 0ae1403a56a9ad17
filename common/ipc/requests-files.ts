import { z } from 'zod'
import { brandId, nothing } from './guards'
import { request } from './request'

const path = z.object({ path: z.string() })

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

export interface JobTool {
  name: string
  path: string
  createdAt: string
  size: number
}

/** Requests for the materials folder: the brands' files and logos, and the user's job tools. */
export const fileRequests = {
  'fs:listDirChildren': request(z.object({ relDir: z.string(), hideDot: z.boolean().optional() }), {
    args: ['relDir', 'hideDot'],
  }).returns<FolderEntry[]>(),
  'localfiles:exists': request(path, { args: ['path'] }).returns<boolean>(),
  'localfiles:readInfo': request(path, { args: ['path'] }).returns<FileInformation>(),
  'localfiles:readText': request(path, { args: ['path'] }).returns<string>(),
  'localfiles:readBinary': request(path, { args: ['path'] }).returns<{ dataUrl: string; mime: string }>(),
  /** Returns a URL from which the page can fetch parts of the file. */
  'localfiles:getUrl': request(path, { args: ['path'] }).returns<string>(),
  /**
   * With `expected`, the file is replaced only while it holds that text. Otherwise the request fails with the code
   * "conflict", and `details.type` says whether the file is "changed" or "missing".
   */
  'localfiles:writeText': request(path.extend({ content: z.string(), expected: z.string().optional() }), {
    args: ['path', 'content', 'expected'],
  }).returns<{ success: true }>(),
  'localfiles:writeBinary': request(path.extend({ dataUrl: z.string() }), {
    args: ['path', 'dataUrl'],
  }).returns<{ success: true }>(),
  'localfiles:delete': request(path, { args: ['path'] }).returns<{ success: true }>(),
  'localfiles:open': request(path, { args: ['path'] }).returns<true>(),
  'localfiles:showInFolder': request(path, { args: ['path'] }).returns<true>(),

  'brands:saveLogo': request(z.object({ brandId, dataUrl: z.string().nullish() }), {
    args: ['brandId', 'dataUrl'],
  }).returns<void>(),
  'brands:getLogo': request(z.object({ brandId }), { args: ['brandId'] }).returns<string | null>(),

  'tools:listJob': request(nothing).returns<JobTool[]>(),
  'tools:saveJob': request(z.object({ name: z.string().max(200), content: z.string() }), {
    args: ['name', 'content'],
  }).returns<JobTool>(),
  'tools:deleteJob': request(z.object({ name: z.string() }), { args: ['name'] }).returns<void>(),
  'tools:listSystem': request(nothing).returns<never[]>(),
}

/** Requests for watching the folder of the brand that is open in the window. */
export const brandWatchRequests = {
  'brands:watch': request(z.object({ brandId }), { args: ['brandId'] }).returns<void>(),
  'brands:unwatch': request(nothing).returns<void>(),
}
