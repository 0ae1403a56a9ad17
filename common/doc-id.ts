import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { type KnowledgePath, pathInKnowledge } from './knowledge-path'

/** The folder inside a brand's "knowledge" folder that caches cover images, with one subfolder per document id. */
export const PUBLISH_IMAGES_CACHE_DIR = '.publish-images'

/** Returns the id that identifies a knowledge document in publishing. */
export function computeDocId(path: KnowledgePath): string {
  return bytesToHex(sha256(utf8ToBytes(pathInKnowledge(path))))
}
