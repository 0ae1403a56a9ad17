import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

/** Folder inside a brand's "knowledge" folder with the cached cover images, one folder per document id. */
export const PUBLISH_IMAGES_CACHE_DIR = '.publish-images'

/**
 * The id that names a knowledge document in publishing. The path is taken as it is: give it in the one form that
 * the knowledge screens use, relative to the "knowledge" folder.
 */
export async function computeDocId(path: string): Promise<string> {
  return bytesToHex(sha256(utf8ToBytes(path)))
}
