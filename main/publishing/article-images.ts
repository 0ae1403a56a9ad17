import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { extname, join, resolve } from 'node:path'
import { PUBLISH_IMAGES_CACHE_DIR } from '../../common/doc-id'
import { replaceImageSources } from '../../common/markdown-images'
import { assertWithinRoot } from '../../common/within-root'
import { log } from '../base/log'
import type { InlinedPictures } from './inlined-pictures'

const MAX_COVERS = 3

/** The types of the local images that are inlined, by lower-case file extension. */
const IMAGE_MIME_TYPES: Record<string, string | undefined> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.bmp': 'image/bmp',
}

const readAsDataUri = async (file: string, type: string, pictures: InlinedPictures) =>
  `data:${type};base64,${pictures.add(await readFile(file))}`

/**
 * Inlines the images that lie in the knowledge folder. As in the editor, a path counts from the article's folder or
 * else from the knowledge folder. Any other reference stays as it was written.
 */
export function convertLocalImagesToDataUri(
  body: string,
  articleDir: string,
  knowledgeRoot: string,
  pictures: InlinedPictures,
) {
  return replaceImageSources(body, async source => {
    if (/^(https?|data):/i.test(source)) return
    // Editors percent-encode blanks and Chinese characters in a path.
    for (const folder of [articleDir, knowledgeRoot])
      for (const decode of [String, decodeURIComponent])
        try {
          const file = assertWithinRoot(knowledgeRoot, resolve(folder, decode(source)))
          const type = IMAGE_MIME_TYPES[extname(file).toLowerCase()]
          if (type) return await readAsDataUri(file, type, pictures)
        } catch {
          // The publishing server reports the image as failed.
        }
  })
}

/** Returns the named covers as data URIs, or without names the first three of the document's cache. */
export async function loadCachedCoverImages(
  knowledgeRoot: string,
  docId: string,
  pictures: InlinedPictures,
  names?: string[],
) {
  const folder = join(knowledgeRoot, PUBLISH_IMAGES_CACHE_DIR, docId)
  if (!existsSync(folder)) return []
  try {
    const covers = names
      ? names.filter(name => /^image-[^/\\]*$/.test(name)).sort()
      : (await readdir(folder))
          .filter(name => /^image-.*\.(png|jpe?g)$/.test(name))
          .sort()
          .slice(0, MAX_COVERS)
    return await Promise.all(
      covers.map(async name =>
        readAsDataUri(
          assertWithinRoot(knowledgeRoot, join(folder, name)),
          /\.jpe?g$/i.test(name) ? 'image/jpeg' : 'image/png',
          pictures,
        ),
      ),
    )
  } catch (error) {
    log.error('[PlatformPublishService] 读取缓存封面图失败:', error)
    return []
  }
}
