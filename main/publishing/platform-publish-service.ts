import { AppError } from '../../common/app-error'
import { computeDocId } from '../../common/doc-id'
import { type Article, parseArticleFrontMatter } from '../../common/front-matter'
import { documentNameOf } from '../../common/knowledge'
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
import { InlinedPictures, PICTURES } from './inlined-pictures'
import type { PublishContextProvider } from './publish-context-provider'
import type { PublishMcpClient } from './publish-mcp-client'
import type { ArticlePublishService } from './records/article-publish-service'
import type { UnfinishedPosts } from './unfinished-posts'

const PUBLISH_TIMEOUT_MS = 5 * 60_000
const QUERY_TIMEOUT_MS = 30_000

export interface Dependencies {
  client: Pick<PublishMcpClient, 'callTool'>
  context: PublishContextProvider
  records: Pick<ArticlePublishService, 'create' | 'checkMediaDuplicate'>
  unfinishedPosts: Pick<UnfinishedPosts, 'begin'>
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
  /** Refuses a platform that has got the document since its last change. */
  onlyIfChanged?: boolean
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
    const { brandId, filePath } = publication
    const { context, unfinishedPosts } = this.#dependencies
    const document = await context.readKnowledgeFile(brandId, filePath)
    const article = parseArticleFrontMatter(document, documentNameOf(filePath))
    const { title } = article
    const targets = await this.#findTargets(publication.platforms)
    if (publication.onlyIfChanged) await this.#assertChanged(publication, title, targets)
    const posts = unfinishedPosts.begin({ brandId, filePath, title }, targets)
    const request = await this.#prepare(publication, article, targets).catch(error => {
      for (const { code } of targets) posts.settle(code)
      posts.end()
      throw error
    })

    const record = async (result: PublishPlatformResult) => {
      const path = posts.findDocument()
      const document = { brandId, docPath: pathInKnowledge(path), docId: computeDocId(path), title }
      const { platformCode, success, publishUrl, mayBePosted } = result
      const publishRecordId = success && publishUrl ? await this.#record(result, document) : undefined
      const isLost = success ? publishUrl && !publishRecordId : mayBePosted
      if (!isLost) posts.settle(platformCode)
      return publishRecordId ? { ...result, publishRecordId } : result
    }
    // Record the post even after a timeout, because a post that succeeds late is still online.
    const work = this.#callForList<PublishPlatformResult>('sync_article', request)
      .then(results => Promise.all(results.map(record)))
      .finally(posts.end)
    return within(
      PUBLISH_TIMEOUT_MS,
      work,
      () => new AppError('timeout', '投放操作超时（5分钟），文章可能仍会发出，请稍后查看发布记录'),
    )
  }

  async #assertChanged({ brandId, filePath }: Publication, title: string, targets: PublishPlatformMeta[]) {
    const changedAt = await this.#dependencies.context.getTimeOfChange(brandId, filePath)
    const platforms = this.#dependencies.records
      .checkMediaDuplicate(brandId, computeDocId(filePath), targets)
      .filter(({ lastPublishedAt }) => Date.parse(lastPublishedAt) > changedAt)
      .map(({ mediaName }) => mediaName)
    if (platforms.length)
      throw new AppError(
        'already_published',
        `《${title}》已经发布到${platforms.join('、')}，之后没有修改过，因此没有重复发布。其他平台请单独发布；确实要再发一次，请用户在文档的「发布」中操作`,
      )
  }

  async #prepare(
    { brandId, filePath, coverImageNames, signal, options = { publishDirectly: true } }: Publication,
    { title, tags, body }: Article,
    targets: SyncArticleArguments['platforms'],
  ): Promise<SyncArticleArguments & { [PICTURES]: InlinedPictures }> {
    const { context } = this.#dependencies
    const pictures = new InlinedPictures()
    const root = context.getKnowledgeRoot(brandId)
    const content = await convertLocalImagesToDataUri(
      body,
      context.getKnowledgeDir(brandId, filePath),
      root,
      pictures,
    )
    const coverImages = await loadCachedCoverImages(root, computeDocId(filePath), pictures, coverImageNames)
    signal?.throwIfAborted()
    const platforms = targets.map(({ code, cookies }) => ({ code, cookies }))
    return { content, title, tags, coverImages, platforms, options, [PICTURES]: pictures }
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

  /** Returns the record's id, or undefined if the post could not be recorded. */
  async #record(
    {
      platformCode,
      publishUrl = '',
      previewUrl,
      platformArticleId,
      type = 'published',
      isInReview,
    }: PublishPlatformResult,
    document: PublishedDocument,
  ) {
    try {
      const { id } = await this.#dependencies.records.create({
        ...document,
        publishUrl,
        previewUrl,
        platformArticleId,
        publisher: platformCode,
        type,
        status: isInReview ? 'pending_review' : 'published',
      })
      return id
    } catch (error) {
      log.error('[PlatformPublishService] 记录发布链接失败', error)
    }
  }
}
