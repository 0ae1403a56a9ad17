// A document's covers are PNG files in a hidden folder of the knowledge base, where the main process reads them.
import { PUBLISH_IMAGES_CACHE_DIR } from '../../../common/doc-id'
import { desktopAPI } from '../../bridge'
import { IMAGE_VALIDATION } from './cover-pictures'

export interface Cover {
  /** The name of the cached file. */
  id: string
  dataUri: string
}

const getPublishImagesCacheRelDir = (brandId: string, docId: string) =>
  `brands/${brandId}/knowledge/${PUBLISH_IMAGES_CACHE_DIR}/${docId}`

/** Returns the first three covers by name. Files that cannot be read are left out. */
export async function loadCachedImages(brandId: string, docId: string): Promise<Cover[]> {
  const folder = getPublishImagesCacheRelDir(brandId, docId)
  const { data: entries = [] } = await desktopAPI.fs.listDirChildren(folder, true)
  const names = entries
    .filter(({ kind, name }) => kind === 'file' && name.startsWith('image-'))
    .map(({ name }) => name)
  const covers: Cover[] = []
  for (const id of names.sort().slice(0, IMAGE_VALIDATION.maxCovers)) {
    const { data } = await desktopAPI.localfiles.readBinary(`${folder}/${id}`)
    if (data) covers.push({ id, dataUri: data.dataUrl })
  }
  return covers
}

/** Returns the name of the new file. */
export async function saveCachedImage(brandId: string, docId: string, index: number, dataUri: string) {
  const name = `image-${Date.now()}-${index}.png`
  const path = `${getPublishImagesCacheRelDir(brandId, docId)}/${name}`
  const { error } = await desktopAPI.localfiles.writeBinary(path, dataUri)
  if (error) throw new Error(error.message || '图片缓存写入失败')
  return name
}

export async function deleteCachedImage(brandId: string, docId: string, name: string) {
  const { error } = await desktopAPI.localfiles.delete(
    `${getPublishImagesCacheRelDir(brandId, docId)}/${name}`,
  )
  if (error) throw new Error(error.message || '图片缓存删除失败')
}
