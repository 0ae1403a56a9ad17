import { getPlatformName } from '../../common/platform-names'
import { PRACTICE_PLATFORM, realPlatforms, usesKeys } from '../../common/practice'
import type { TrackablePlatform } from '../../common/schemas/platforms'

/** Tells the agent why none of these platforms can be asked, what the user can do, and which ones work. */
export function describeUnavailable(codes: readonly string[], platforms: readonly TrackablePlatform[]) {
  const withoutKey = platforms.filter(
    ({ code, isAvailable }) => codes.includes(code) && !isAvailable && code !== PRACTICE_PLATFORM,
  )
  const reason =
    usesKeys(platforms) && withoutKey.length
      ? `${withoutKey.map(({ code }) => `「${getPlatformName(code)}」`).join('')}还没有可用的密钥。请用户点击左下角的账户名，在「通用设置」里点击「管理密钥」填写`
      : '平台未启用或已下线'
  const working = realPlatforms(platforms).map(code => `${getPlatformName(code)}（${code}）`)
  return `${reason}。现在可以提问的平台：${working.join('、') || '无'}`
}
