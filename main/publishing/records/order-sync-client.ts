import { AppError } from '../../../common/app-error'
import type { MediaDeliveryOrderDetail } from '../../../common/publish-records'
import { serviceAddress } from '../../accounts/service-address'
import { authenticatedFetchJson } from '../../accounts/service-client'
import { log } from '../../base/log'
import { openEnvelope } from '../media/media-proxy'

const SYNC_TIMEOUT_MS = 8000

/** Reads paid orders from the service as the active account. */
export class MediaDeliverySyncClient {
  constructor(private readonly userDataDir: string) {}

  /** Returns null on any failure; the next sync tries again. */
  async getOrderDetails(orderId: string): Promise<MediaDeliveryOrderDetail | null> {
    try {
      const reply = await authenticatedFetchJson(
        serviceAddress(`/api/v1/media-delivery/orders/${encodeURIComponent(orderId)}`),
        {
          userDataPath: this.userDataDir,
          headers: { Accept: 'application/json' },
          timeoutMs: SYNC_TIMEOUT_MS,
        },
      )
      return openEnvelope(reply)
    } catch (error) {
      const order = `[MediaDeliverySyncClient] Order ${orderId}`
      if (!(error instanceof AppError)) log.error(`${order} could not be read:`, error)
      else if (error.code === 'unauthorized') log.info(`${order} was skipped because nobody is signed in`)
      else if (error.code === 'timeout') log.warn(`${order} got no reply within ${SYNC_TIMEOUT_MS / 1000} s`)
      else log.warn(`${order} could not be read (${error.code}): ${error.message}`)
      return null
    }
  }
}
