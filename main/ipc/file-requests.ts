import { existsSync } from 'node:fs'
import { AppError } from '../../common/app-error'
import { fileRequests } from '../../common/ipc/requests-files'
import type { Application } from '../../runtime/types'
import { resolveLocalPath } from '../base/path-guards'
import { findBrandLogo, saveBrandLogo } from '../materials/brand-logo'
import { ensureVelmoraDirs, listDirChildren } from '../materials/folders'
import { deleteJobTool, listJobTools, saveJobTool } from '../materials/job-tools'
import * as localFiles from '../materials/local-files'
import { registerRequests } from './register'

/** Registers the handlers for files in the materials folder. */
export function registerFileRequests({ ipc, shell }: Application, userDataDir: string) {
  ensureVelmoraDirs(userDataDir)
  const resolve = (path: string) => resolveLocalPath(userDataDir, path)
  const done = { success: true } as const

  registerRequests(ipc, fileRequests, {
    'fs:listDirChildren': ({ relDir, hideDot }) => listDirChildren(userDataDir, relDir, hideDot),
    'localfiles:exists': ({ path }) => existsSync(resolve(path)),
    'localfiles:readInfo': ({ path }) => localFiles.describeFile(resolve(path)),
    'localfiles:readText': ({ path }) => localFiles.readText(resolve(path)),
    'localfiles:readBinary': request => {
      const { path, mime } = localFiles.findContent(resolve(request.path))
      return { dataUrl: ipc.contentOf(path, mime), mime }
    },
    'localfiles:getUrl': request => {
      const { path, mime } = localFiles.findContent(resolve(request.path))
      return ipc.addressOf(path, mime)
    },
    'localfiles:writeText': ({ path, content, expected }) => {
      localFiles.writeText(resolve(path), content, expected)
      return done
    },
    'localfiles:writeBinary': ({ path, dataUrl }) => {
      localFiles.writeImage(resolve(path), dataUrl)
      return done
    },
    'localfiles:delete': ({ path }) => {
      localFiles.deleteFile(resolve(path))
      return done
    },
    'localfiles:open': async ({ path }) => {
      const file = localFiles.openablePath(resolve(path))
      await shell.openPath(file).catch(error => {
        throw new AppError('internal', error.message)
      })
      return true as const
    },
    'localfiles:showInFolder': async ({ path }) => {
      await shell.showInFolder(localFiles.existingPath(resolve(path)))
      return true as const
    },

    'brands:saveLogo': ({ brandId, dataUrl }) => saveBrandLogo(userDataDir, brandId, dataUrl),
    'brands:getLogo': ({ brandId }) => {
      const logo = findBrandLogo(userDataDir, brandId)
      return logo ? ipc.contentOf(logo.path, logo.mediaType) : null
    },

    'tools:listJob': () => listJobTools(userDataDir),
    'tools:saveJob': ({ name, content }) => saveJobTool(userDataDir, name, content),
    'tools:deleteJob': ({ name }) => deleteJobTool(userDataDir, name),
    'tools:listSystem': () => [],
  })
}
