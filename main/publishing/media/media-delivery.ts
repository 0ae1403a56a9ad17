import type { Database } from 'better-sqlite3'
import { log } from '../../base/log'
import { AppSettingsRepo } from '../../db/app-settings-repo'
import { BrandRepo } from '../../db/brand-repo'
import { ProductRepo } from '../../db/product-repo'
import { IndustryDictionaryService } from './industry-dictionary'
import { type BrandIndustries, recommendIndustries } from './industry-match'
import { MediaDeliveryProxyService } from './media-proxy'
import { MediaPayments, type PaymentDependencies } from './payments'
import { PinnedMedia } from './pinned-media'
import { type ReadSourceDistribution, SourcePlatformService } from './source-platforms'

export type MediaDelivery = ReturnType<typeof createMediaDelivery>

interface Dependencies extends Pick<PaymentDependencies, 'userDataDir' | 'initFulfillment'> {
  db: Database
  readSourceDistribution: ReadSourceDistribution
}

/** Creates the services behind the media workbench and the checkout. */
export function createMediaDelivery({
  db,
  userDataDir,
  initFulfillment,
  readSourceDistribution,
}: Dependencies) {
  const settings = new AppSettingsRepo(() => db)
  const brands = new BrandRepo(db)
  const industries = new IndustryDictionaryService(settings, userDataDir)

  function readIndustries(brandId: string): BrandIndustries {
    try {
      const products = new ProductRepo(db).listByBrandId(brandId)
      return { brand: brands.find(brandId)?.industry, products: products.map(product => product.industry) }
    } catch (error) {
      log.warn(`[MediaDelivery] The industries of brand ${brandId} could not be read:`, error)
      return { products: [] }
    }
  }

  return {
    industries,
    sources: new SourcePlatformService(readSourceDistribution),
    pins: new PinnedMedia(settings),
    catalogue: new MediaDeliveryProxyService(userDataDir),
    payments: new MediaPayments({
      settings,
      userDataDir,
      initFulfillment,
      brandExists: brandId => !!brands.find(brandId),
    }),
    getRecommendedIndustries: async (brandId: string) =>
      recommendIndustries(await industries.getIndustries(), readIndustries(brandId)),
  }
}
