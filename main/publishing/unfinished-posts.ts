import { randomUUID } from 'node:crypto'
import { AppError } from '../../common/app-error'
import type { WindowEvents } from '../../common/ipc/events'
import { isBelow, movedPath } from '../../common/knowledge-path'
import type { PublishPlatformMeta, UnfinishedPost } from '../../common/platform-publish'
import type { AppSettingsRepo } from '../db/app-settings-repo'

const KEY_PREFIX = 'platform_publish_post_'

type StoredPost = Omit<UnfinishedPost, 'isRunning'>
type Article = Pick<UnfinishedPost, 'brandId' | 'filePath' | 'title'>

/**
 * Articles on their way to a platform. Each one is stored before it is sent and until its outcome is known, so that
 * nobody posts it a second time without having been told, not even after a crash.
 */
export class UnfinishedPosts {
  readonly #running = new Set<string>()

  constructor(
    private readonly settings: AppSettingsRepo,
    private readonly onChanged: (posts: UnfinishedPost[]) => void,
  ) {}

  list(): UnfinishedPost[] {
    return this.settings.keysStartingWith(KEY_PREFIX).map(key => {
      const post: StoredPost = JSON.parse(this.settings.get(key)!)
      return { ...post, isRunning: this.#running.has(post.id) }
    })
  }

  /** Throws if one of the platforms is already getting the article or may already have it. */
  begin(
    { brandId, filePath, title }: Article,
    platforms: Pick<PublishPlatformMeta, 'code' | 'name' | 'loginUrl'>[],
  ) {
    const posts = platforms.map(
      ({ code, name, loginUrl }): StoredPost => ({
        brandId,
        filePath,
        title,
        id: randomUUID(),
        platformCode: code,
        platformName: name,
        loginUrl,
      }),
    )
    const earlier = this.list().find(
      post =>
        post.brandId === brandId &&
        post.filePath === filePath &&
        platforms.some(({ code }) => code === post.platformCode),
    )
    if (earlier) throw alreadySent(earlier)

    for (const post of posts) {
      this.#running.add(post.id)
      this.#store(post)
    }
    this.#announce()
    return {
      /** Returns where the document is now. It may have been renamed since. */
      findDocument: () =>
        this.list().find(({ id }) => posts.some(post => post.id === id))?.filePath ?? filePath,
      /** Forgets the post to this platform, because its outcome is known. */
      settle: (platformCode: string) => {
        for (const post of posts) if (post.platformCode === platformCode) this.forget([post.id])
      },
      /** Nothing is running any more. Posts that are not settled stay listed as possibly online. */
      end: () => {
        for (const { id } of posts) this.#running.delete(id)
        this.#announce()
      },
    }
  }

  /** Lets posts follow their documents, so that a renamed one is not posted again. */
  follow({ brandId, moves }: WindowEvents['knowledge:moved']) {
    for (const { from, to } of moves)
      for (const { isRunning: _, ...post } of this.list())
        if (to && post.brandId === brandId && (post.filePath === from || isBelow(post.filePath, from)))
          this.#store({ ...post, filePath: movedPath(post.filePath, from, to) })
    this.#announce()
  }

  forget(ids: readonly string[]) {
    for (const id of ids) this.settings.delete(KEY_PREFIX + id)
    this.#announce()
  }

  #store(post: StoredPost) {
    this.settings.set(KEY_PREFIX + post.id, JSON.stringify(post))
  }

  #announce() {
    this.onChanged(this.list())
  }
}

function alreadySent({ title, platformName, isRunning }: UnfinishedPost) {
  return isRunning
    ? new AppError('post_running', `《${title}》正在发布到${platformName}，请等待结果`)
    : new AppError(
        'post_unconfirmed',
        `《${title}》可能已经发布到${platformName}。请先到平台查看，确认没有发出后，再从文档的「发布」中重新发布`,
      )
}
