import type { InsightWindow, SourceDistribution } from '../../../common/insights'
import { log } from '../../base/log'

const RECOMMENDED_SOURCE_PLATFORMS_LIMIT = 20
const WINDOW_SECONDS = 30 * 86_400

export type ReadSourceDistribution = (window: InsightWindow) => Promise<SourceDistribution>

export class SourcePlatformService {
  constructor(private readonly readDistribution: ReadSourceDistribution) {}

  /** Returns the names of the sites that AI answers about the brand cited most in the last 30 days. Never rejects. */
  async getRecommendedSourcePlatforms(brandId: string): Promise<string[]> {
    try {
      const endTime = Math.floor(Date.now() / 1000)
      const window = { brandId, startTime: endTime - WINDOW_SECONDS, endTime, platformCode: 'all' }
      const { items } = await this.readDistribution(window)
      const ranked = [...items].sort((a, b) => b.weight - a.weight).map(({ keyword }) => keyword.trim())
      const names = [...new Set(ranked.filter(Boolean))].slice(0, RECOMMENDED_SOURCE_PLATFORMS_LIMIT)
      log.info(`[SourcePlatformService] Sources of brand ${brandId}: ${names.join(', ')}`)
      return names
    } catch (error) {
      log.warn(`[SourcePlatformService] The sources of brand ${brandId} could not be read:`, error)
      return []
    }
  }
}
