import { readFile, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { decodeText } from '../../common/decode-text'
import { KNOWLEDGE_ROOT, type KnowledgePath } from '../../common/knowledge-path'
import type { PublishCookie } from '../../common/platform-publish'
import type { Partition } from '../../runtime/types'
import { validateBrandKnowledgePath } from '../base/path-guards'
import { getBrandDir } from '../base/user-data'

/** Gives access to what a publication needs: the brand's documents and the user's logins. */
export class PublishContextProvider {
  readonly #userDataDir: string
  readonly #partition: Pick<Partition, 'cookies'>

  constructor(userDataDir: string, partition: Pick<Partition, 'cookies'>) {
    this.#userDataDir = userDataDir
    this.#partition = partition
  }

  async readKnowledgeFile(brandId: string, filePath: KnowledgePath) {
    return decodeText(await readFile(this.#resolveKnowledgeFullPath(brandId, filePath)))
  }

  /** Returns when the file was last changed, in Unix milliseconds. */
  async getTimeOfChange(brandId: string, filePath: KnowledgePath) {
    return (await stat(this.#resolveKnowledgeFullPath(brandId, filePath))).mtimeMs
  }

  /** Returns the folder that holds the file. */
  getKnowledgeDir(brandId: string, filePath: KnowledgePath) {
    return dirname(this.#resolveKnowledgeFullPath(brandId, filePath))
  }

  getKnowledgeRoot(brandId: string) {
    return join(getBrandDir(this.#userDataDir, brandId), KNOWLEDGE_ROOT)
  }

  async getCookies(url: string): Promise<PublishCookie[]> {
    const cookies = await this.#partition.cookies(url)
    return cookies.map(({ name, value, domain, path }) => ({ name, value, domain, path }))
  }

  #resolveKnowledgeFullPath(brandId: string, filePath: KnowledgePath) {
    validateBrandKnowledgePath(this.#userDataDir, brandId, filePath)
    return join(getBrandDir(this.#userDataDir, brandId), filePath)
  }
}
