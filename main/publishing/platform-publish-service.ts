import { AppError } from '../../common/app-error'
import { computeDocId } from '../../common/doc-id'
import { parseArticleFrontMatter } from '../../common/front-matter'
import { type KnowledgePath, pathInKnowledge } from '../../common/knowledge-path'
import type {
  PublishLoginState,
  PublishOptions,
  PublishPlatformMeta,
  PublishPlatformResult,
  SyncArticleArguments,
} from '../../common/platform-publish'
import { within } from '../../common/within'
import { log } from '../base/log'
import { convertLocalImagesToDataUri, loadCachedCoverImages } from './article-images'
import type { PublishContextProvider } from './publish-context-provider'
import type { PublishMcpClient } from './publish-mcp-client'
import type { ArticlePublishService } from './records/article-publish-service'

const PUBLISH_TIMEOUT_MS = 5 * 60_000
const QUERY_TIMEOUT_MS = 30_000

export interface Dependencies {
  client: Pick<PublishMcpClient, 'callTool'>
  context: PublishContextProvider
  records: Pick<ArticlePublishService, 'create'>
  /** Called whenever the platforms have been listed. */
  onPlatforms(platforms: PublishPlatformMeta[]): void
}

interface Publication {
  brandId: string
  filePath: KnowledgePath
  platforms: string[]
  options?: PublishOptions
  /** Without names, the document's first three cached covers are sent. */
  coverImageNames?: string[]
  /** Prevents a publication that has not been sent yet. One that is under way always runs to its end. */
  signal?: AbortSignal
}

type PublishedDocument = { brandId: string; docPath: string; docId: string; title: string }

const inTime = <T>(query: Promise<T>) =>
  within(QUERY_TIMEOUT_MS, query, () => new AppError('timeout', '投放子进程响应超时（30秒）'))

/** Publishes documents of the knowledge base on the user's own accounts, and records the posts. */
export class PlatformPublishService {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async listPlatforms() {
    const platforms = await inTime(this.#callForList<PublishPlatformMeta>('list_platforms', {}))
    this.#dependencies.onPlatforms(platforms)
    return platforms
  }

  checkAuth(platformCode: string) {
    const check = async () => {
      const [{ cookies }] = await this.#findTargets([platformCode])
      return (await this.#dependencies.client.callTool('check_auth', {
        platformCode,
        cookies,
      })) as PublishLoginState
    }
    return inTime(check())
  }

  async publishFromKnowledge(publication: Publication): Promise<PublishPlatformResult[]> {
    const { brandId, filePath, options = { publishDirectly: true } } = publication
    const { context } = this.#dependencies
    const { title, tags, body } = parseArticleFrontMatter(await context.readKnowledgeFile(brandId, filePath))
    const root = context.getKnowledgeRoot(brandId)
    const content = await convertLocalImagesToDataUri(body, context.getKnowledgeDir(brandId, filePath), root)
    const docId = await computeDocId(filePath)
    const coverImages = await loadCachedCoverImages(root, docId, publication.coverImageNames)
    const targets = await this.#findTargets(publication.platforms)
    publication.signal?.throwIfAborted()

    const platforms = targets.map(({ code, cookies }) => ({ code, cookies }))
    const request: SyncArticleArguments = { content, title, tags, coverImages, platforms, options }
    const document = { brandId, docPath: pathInKnowledge(filePath), docId, title }
    const needsReview = (code: string) => targets.some(target => target.code === code && target.needsReview)
    // Record the post even after a timeout, because a post that succeeds late is still online.
    const work = this.#callForList<PublishPlatformResult>('sync_article', request).then(results =>
      Promise.all(results.map(result => this.#record(result, document, needsReview(result.platformCode)))),
    )
    return within(PUBLISH_TIMEOUT_MS, work, () => new AppError('timeout', '投放操作超时（5分钟）'))
  }

  /** Returns the platforms with the user's cookies for each. Throws if one of the codes is unknown. */
  async #findTargets(codes: string[]) {
    const platforms = await this.listPlatforms()
    return Promise.all(
      codes.map(async code => {
        const platform = platforms.find(listed => listed.code === code)
        if (!platform) throw new AppError('platform_not_registered', `平台 ${code} 未注册`)
        return { ...platform, cookies: await this.#dependencies.context.getCookies(platform.loginUrl) }
      }),
    )
  }

  async #callForList<Item>(tool: string, args: Record<string, unknown>): Promise<Item[]> {
    const result = await this.#dependencies.client.callTool(tool, args)
    if (!Array.isArray(result)) throw new AppError('external_api_error', '投放子进程返回错误: 结果不是列表')
    return result
  }

  async #record(result: PublishPlatformResult, document: PublishedDocument, needsReview: boolean) {
    const { success, platformCode, publishUrl, previewUrl, platformArticleId, type = 'published' } = result
    if (!success || !publishUrl) return result
    try {
      const { id } = await this.#dependencies.records.create({
        ...document,
        publishUrl,
        previewUrl,
        platformArticleId,
        publisher: platformCode,
        type,
        status: needsReview ? 'pending_review' : 'published',
      })
      return { ...result, publishRecordId: id }
    } catch (error) {
      log.error('[PlatformPublishService] 记录发布链接失败', error)
      return result
    }
  }
}
