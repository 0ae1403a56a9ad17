import type { MediaPlatformQuery, PaymentTransactionRequest } from '../../../common/media-delivery'
import { desktopAPI } from '../../bridge'
import { unwrapIpcResult } from '../../requests/ipc-result'

const bridge = () => desktopAPI.mediaDelivery
/** The checkout shows the failures of a payment in place, or retries. */
const silent = { silent: true }

/** The media catalogue and the payment of placements. A failure is shown, reported and thrown. */
export const mediaDeliveryApi = {
  /** Silent, because the pickers fall back on the built-in industries. */
  getIndustries: async () => unwrapIpcResult(await bridge().getIndustries(), silent),
  getRecommendedIndustries: async (brandId: string) =>
    unwrapIpcResult(
      await bridge().getRecommendedIndustries({ brandId }),
      'media-delivery:get-recommended-industries',
    ),
  getRecommendedSourcePlatforms: async (brandId: string) =>
    unwrapIpcResult(
      await bridge().getRecommendedSourcePlatforms({ brandId }),
      'media-delivery:get-recommended-source-platforms',
    ),
  getPinnedPlatforms: async (brandId: string) =>
    unwrapIpcResult(await bridge().getPinnedPlatforms({ brandId }), 'media-delivery:get-pinned-platforms'),
  togglePinnedPlatform: async (brandId: string, code: string) =>
    unwrapIpcResult(
      await bridge().togglePinnedPlatform({ brandId, code }),
      'media-delivery:toggle-pinned-platform',
    ),
  getPlatforms: async (query: MediaPlatformQuery) =>
    unwrapIpcResult(await bridge().getPlatforms(query), 'media-delivery:get-platforms'),
  createPreview: async (title: string, content: string) =>
    unwrapIpcResult(await bridge().createPreview({ title, content })),

  createPaymentTransaction: async (request: PaymentTransactionRequest) =>
    unwrapIpcResult(await bridge().createPaymentTransaction(request), silent),
  getPaymentTransaction: async (paymentId: string) =>
    unwrapIpcResult(await bridge().getPaymentTransaction(paymentId), silent),
  closePaymentTransaction: async (paymentId: string) =>
    unwrapIpcResult(await bridge().closePaymentTransaction(paymentId), silent),
  initFulfillment: async (order: Parameters<typeof desktopAPI.mediaDelivery.initFulfillment>[0]) =>
    unwrapIpcResult(await bridge().initFulfillment(order), silent),
}
