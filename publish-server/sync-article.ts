import { AppError } from '../common/app-error'
import { describeFetchFailure } from '../common/fetch-failure'
import { replaceImageSources } from '../common/markdown-images'
import type { PublishCookie, PublishPlatformResult, SyncArticleArguments } from '../common/platform-publish'
import { sliceText } from '../common/slice-text'
import { loadPicture } from './pictures'
import type { Platform } from './platforms'
import { putPicturesBack } from './received-pictures'

const MAX_REPORTED_SOURCE_LENGTH = 200

/** Posts to all requested platforms at once. Each gets exactly one result, whatever happens to the others. */
export function syncArticle(request: SyncArticleArguments, platforms: readonly Platform[]) {
  const cookiesByCode = new Map(request.platforms.map(({ code, cookies }) => [code, cookies]))
  return Promise.all(
    Array.from(cookiesByCode, async ([platformCode, cookies]): Promise<PublishPlatformResult> => {
      const platform = platforms.find(({ code }) => code === platformCode)
      let isSent = false
      try {
        const posted = await post(request, platform, cookies, () => void (isSent = true))
        return {
          platformCode,
          success: true,
          type: 'published',
          isInReview: platform?.needsReview,
          ...posted,
        }
      } catch (error) {
        if (error instanceof AppError)
          return { platformCode, success: false, error: { code: error.code, message: error.message } }
        // The failure may have hit the reply to a successful post.
        const { code, message } = describeFailure(error)
        const advice = isSent ? '文章可能已经发出，请先到平台查看' : '文章没有发出，请稍后重试'
        return {
          platformCode,
          success: false,
          error: { code, message: `${message}，${advice}` },
          mayBePosted: isSent,
        }
      }
    }),
  )
}

async function post(
  request: SyncArticleArguments,
  platform: Platform | undefined,
  cookies: PublishCookie[],
  noteSending: () => void,
) {
  const { adapter, name = '这个平台' } = platform ?? {}
  if (!adapter) throw new AppError('unsupported', `暂不支持发布到${name}，文章没有发出`)
  // Posting in public when a draft was asked for could not be undone.
  if (request.options?.publishDirectly === false)
    throw new AppError('unsupported', `暂不支持在${name}保存草稿`)
  const username = await adapter.findUsername(cookies)
  if (username === undefined) throw new AppError('not_logged_in', `尚未登录${name}，请登录后再发布`)

  const imageFailures: NonNullable<PublishPlatformResult['imageFailures']> = []
  const upload = async (source: string) => {
    try {
      return await adapter.uploadPicture(await loadPicture(source), cookies)
    } catch (error) {
      const { message } = describeFailure(error)
      imageFailures.push({ source: sliceText(source, 0, MAX_REPORTED_SOURCE_LENGTH), message })
    }
  }
  // A picture that fails keeps its address. Inlined data is dropped instead, as it would exceed any length limit.
  const content = await replaceImageSources(
    request.content,
    async source => (await upload(source)) ?? (/^data:/i.test(source) ? '' : undefined),
  )
  const uploadedCovers = await Promise.all(request.coverImages.slice(0, adapter.maxCovers).map(upload))
  const covers = uploadedCovers.filter(address => address !== undefined)

  noteSending()
  const posted = await adapter.post(
    { title: request.title, content: putPicturesBack(content), tags: request.tags, covers },
    cookies,
  )
  return { ...posted, username, ...(imageFailures.length > 0 && { imageFailures }) }
}

function describeFailure(error: unknown) {
  if (error instanceof AppError) return { code: error.code, message: error.message }
  const { code, isTimeout } = describeFetchFailure(error)
  return {
    code: isTimeout ? 'timeout' : 'network_error',
    message: isTimeout ? '连接超时' : `连接失败${code && `（${code}）`}`,
  }
}
