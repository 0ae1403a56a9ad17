import { decodePath } from '../../../common/decode-path'
import { extensionOf } from '../../../common/knowledge'
import { desktopAPI } from '../../bridge'
import { escapePath } from '../../chat/files/file-paths'
import { getRendererType } from '../file-types'

export const isRelative = (source: string) => !/^([a-z][\w+.-]*:|[/\\]|$)/i.test(source)

function joinPath(folder: string, path: string) {
  const names: string[] = []
  for (const name of `${folder}/${path}`.split(/[/\\]/))
    if (name === '..') names.pop()
    else if (name && name !== '.') names.push(name)
  return `/${names.join('/')}`
}

/**
 * Returns the path of a picture that a document names. It is looked for from the document's folder and then from
 * the knowledge folder, and never outside the document's brand.
 */
export async function findLocalPicture(source: string, documentPath: string) {
  const brandFolder = /^\/brands\/[^/]+\//.exec(documentPath)?.[0]
  if (!brandFolder || !isRelative(source) || getRendererType(extensionOf(source)) !== 'image_viewer') return
  for (const folder of [`${documentPath}/..`, `${brandFolder}knowledge`])
    for (const name of new Set([source, decodePath(source)])) {
      const path = joinPath(folder, name)
      if (path.startsWith(brandFolder) && (await desktopAPI.localfiles.exists(escapePath(path))).data)
        return path
    }
}
