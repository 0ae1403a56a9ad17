import { mediaDeliveryRequests } from '../../common/ipc/requests-media-delivery'
import type { IpcRegistry } from '../../runtime/types'
import type { MediaDelivery } from '../publishing/media/media-delivery'
import { registerRequests } from './register'

export function registerMediaDeliveryRequests(ipc: IpcRegistry, media: MediaDelivery) {
  const { industries, sources, pins, catalogue, payments } = media
  registerRequests(ipc, mediaDeliveryRequests, {
    'media-delivery:get-industries': options => industries.getIndustries(options?.forceRefresh),
    'media-delivery:get-recommended-industries': ({ brandId }) => media.getRecommendedIndustries(brandId),
    'media-delivery:get-recommended-source-platforms': ({ brandId }) =>
      sources.getRecommendedSourcePlatforms(brandId),
    'media-delivery:get-pinned-platforms': ({ brandId }) => pins.getPinnedPlatforms(brandId),
    'media-delivery:toggle-pinned-platform': ({ brandId, code }) => pins.togglePinnedPlatform(brandId, code),
    'media-delivery:get-platforms': query => catalogue.getPlatforms(query),
    'media-delivery:create-preview': article => catalogue.createArticlePreview(article),
    'media-delivery:create-payment-transaction': order => payments.createPaymentTransaction(order),
    'media-delivery:get-payment-transaction': ({ paymentId }) => payments.getPaymentTransaction(paymentId),
    'media-delivery:close-payment-transaction': ({ paymentId }) =>
      payments.closePaymentTransaction(paymentId),
  })
}
