import { createPublicKey, verify } from 'node:crypto'
import { AppError } from '../../common/app-error'
import { isLoopbackUrl } from '../../common/loopback-url'
import { setting } from '../../common/settings'
import { signedText, UPDATE_FEED_FILE, type UpdateFeed, updateFeedSchema } from '../../common/update-feed'

const REPLY_TIMEOUT_MS = 15_000

/** Returns the address as a folder URL if updates are allowed from it. Only the local computer may use plain HTTP. */
export function updateServerAddress(address: string): string | undefined {
  if (address.includes('${')) return
  try {
    const { protocol } = new URL(address)
    if (protocol === 'https:' || (protocol === 'http:' && isLoopbackUrl(address)))
      return address.replace(/\/?$/, '/')
  } catch {}
}

/** Returns the release in a folder of the server. Only the local service may have none: it usually offers no updates. */
export async function readFeed(
  server: string,
  folder: string,
  isLocalService: boolean,
): Promise<UpdateFeed | undefined> {
  const response = await fetch(`${server}${folder}/${UPDATE_FEED_FILE}`, {
    // A redirect could silently leave the encrypted connection.
    redirect: 'error',
    signal: AbortSignal.timeout(REPLY_TIMEOUT_MS),
  })
  if (response.status === 404 && isLocalService) return
  if (!response.ok) throw new AppError('update_error', `HTTP ${response.status}`)
  const { data: feed } = updateFeedSchema.safeParse(await response.json().catch(() => undefined))
  if (!feed) throw new AppError('update_error', '更新服务器给出的版本信息无法读取')
  checkSignature(feed, folder)
  return feed
}

function checkSignature(feed: UpdateFeed, folder: string) {
  const publicKey = setting('updatePublicKey')
  if (!publicKey && !feed.signature) return
  const isSigned =
    publicKey &&
    feed.signature &&
    verify(
      null,
      Buffer.from(signedText(feed, folder)),
      createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' }),
      Buffer.from(feed.signature, 'base64'),
    )
  if (!isSigned) throw new AppError('update_error', '更新包的签名无效')
}
