import { isLoopbackUrl } from '../common/loopback-url'
import type { PublishCookie, PublishPlatformMeta, PublishPlatformResult } from '../common/platform-publish'
import { practiceContentPlatforms } from '../common/practice-content-platforms'
import type { Picture } from './pictures'
import { practiceAdapter } from './practice-adapter'

/** An article whose pictures and covers are addresses on the platform. */
export interface UploadedArticle {
  title: string
  content: string
  tags: string[]
  covers: string[]
}

/** Talks to one platform's web interface. A refusal is thrown as an `AppError` with a message for the user. */
export interface PlatformAdapter {
  maxCovers: number
  /** Returns undefined when the cookies hold no valid login. */
  findUsername(cookies: PublishCookie[]): Promise<string | undefined>
  /** Returns the picture's address on the platform. */
  uploadPicture(picture: Picture, cookies: PublishCookie[]): Promise<string>
  post(
    article: UploadedArticle,
    cookies: PublishCookie[],
  ): Promise<Pick<PublishPlatformResult, 'publishUrl' | 'previewUrl' | 'platformArticleId'>>
}

/** A platform is supported when it has an adapter. */
export type Platform = Omit<PublishPlatformMeta, 'supported'> & { adapter?: PlatformAdapter }

const publicPlatforms: Platform[] = [
  { code: 'toutiaohao', name: '今日头条', host: 'toutiao.com', loginUrl: 'https://mp.toutiao.com/' },
  { code: 'baijiahao', name: '百家号', host: 'baidu.com', loginUrl: 'https://baijiahao.baidu.com/' },
  { code: 'zhihu', name: '知乎', host: 'zhihu.com', loginUrl: 'https://www.zhihu.com/signin' },
  { code: 'sohu', name: '搜狐号', host: 'sohu.com', loginUrl: 'https://mp.sohu.com/' },
  { code: 'eastmoney', name: '东方财富', host: 'eastmoney.com', loginUrl: 'https://mp.eastmoney.com/' },
  { code: 'juejin', name: '掘金', host: 'juejin.cn', loginUrl: 'https://juejin.cn/login' },
]

/** Returns all platforms. The practice platforms exist only when the service runs on this computer. */
export function listPlatforms(serviceUrl: string): Platform[] {
  if (!isLoopbackUrl(serviceUrl)) return publicPlatforms
  const practice = practiceContentPlatforms.map(({ maxCovers, ...meta }) => {
    const login = new URL('/login', serviceUrl)
    login.hostname = meta.host
    return { ...meta, loginUrl: login.href, adapter: practiceAdapter(login.origin, maxCovers) }
  })
  return [...practice, ...publicPlatforms]
}
