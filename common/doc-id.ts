import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

/** The folder inside a brand's "knowledge" folder that caches cover images, with one subfolder per document id. */
export const PUBLISH_IMAGES_CACHE_DIR = '.publish-images'

/**
 * Returns the id that identifies a knowledge document in publishing. The path is not normalized, so pass it as the
 * knowledge screens do: relative to the "knowledge" folder.
 */
export async function computeDocId(path: string): Promise<string> {
  return bytesToHex(sha256(utf8ToBytes(path)))
}
