import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { UPDATE_SERVER_PATH } from '../../common/update-feed'
import { type Routes, ServiceError } from '../http/call'
import type { Settings } from '../settings'

/** Serves the release folder, which has one subfolder for each system. Without it there are no updates. */
export const updateRoutes = (settings: Settings): Routes => ({
  [`GET ${UPDATE_SERVER_PATH}/:system/:file`]: async ({ params }) => {
    const folder = settings.updateFolder
    const isPlain = [params.system, params.file].every(name => /^\w[\w.+-]*$/.test(name))
    const path = folder && isPlain ? join(folder, params.system, params.file) : undefined
    const file = path ? await stat(path).catch(() => undefined) : undefined
    if (!path || !file?.isFile()) throw new ServiceError(404, 'not_found', '没有可用的更新')
    return {
      status: 200,
      headers: {
        'Content-Type': 'application/octet-stream',
        'Content-Length': file.size,
        'Cache-Control': 'no-cache',
      },
      body: createReadStream(path),
    }
  },
})
