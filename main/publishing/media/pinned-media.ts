import { AppError } from '../../../common/app-error'
import type { PinToggleResult } from '../../../common/media-delivery'
import { log } from '../../base/log'
import type { AppSettingsRepo } from '../../db/app-settings-repo'

const keyOf = (brandId: string) => `media_delivery_pinned_${brandId}`

/** The codes of the media that each brand has pinned, in the order of pinning. */
export class PinnedMedia {
  constructor(private readonly settings: AppSettingsRepo) {}

  getPinnedPlatforms(brandId: string): string[] {
    try {
      const codes = JSON.parse(this.settings.get(keyOf(brandId)) || '[]')
      return Array.isArray(codes) ? codes : []
    } catch (error) {
      log.warn(`[PinnedMedia] The pins of brand ${brandId} could not be read:`, error)
      return []
    }
  }

  togglePinnedPlatform(brandId: string, code: string): PinToggleResult {
    const before = this.getPinnedPlatforms(brandId)
    const isPinned = !before.includes(code)
    const pinnedCodes = isPinned ? [...before, code] : before.filter(pinned => pinned !== code)
    try {
      this.settings.set(keyOf(brandId), JSON.stringify(pinnedCodes))
    } catch (cause) {
      log.warn(`[PinnedMedia] The pins of brand ${brandId} could not be stored:`, cause)
      throw new AppError('internal', '置顶操作失败', undefined, { cause })
    }
    return { pinnedCodes, isPinned }
  }
}
