/*
 * Wraps the desktop bridge's calls for publish records so that callers get plain values or an
 * exception. Each method awaits the reply and passes it to `unwrapIpcResult`; no state or cache is
 * kept here. Order syncing uses another part of the bridge and is the one call that asks for
 * silence on failure.
 */
import { desktopAPI } from '../../bridge'
import { unwrapIpcResult } from '../../requests/ipc-result'

/**
 * Takes the payload type from the bridge method's first parameter, so a change to the bridge shows
 * up as a type error at the callers.
 */
type Payload<Method extends keyof typeof desktopAPI.articlePublishes> = Parameters<
  (typeof desktopAPI.articlePublishes)[Method]
>[0]

/**
 * −1, null and undefined all become undefined in `normalizeQuestionType`. 0 is passed on as a real
 * type, because `??` replaces only null and undefined.
 */
const QUESTION_TYPE_ALL = -1

/** Returns undefined where all question types are meant. */
export const normalizeQuestionType = (questionType?: number | null) =>
  questionType === QUESTION_TYPE_ALL ? undefined : (questionType ?? undefined)

/** The records of published articles. A failure is shown, reported and thrown. */
export const articlePublishesApi = {
  create: async (payload: Payload<'create'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.create(payload)),
  update: async (payload: Payload<'update'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.update(payload)),
  delete: async (payload: Payload<'delete'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.delete(payload)),
  listByBrand: async (payload: Payload<'listByBrand'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.listByBrand(payload)),
  listByPublisherAndDoc: async (payload: Payload<'listByPublisherAndDoc'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.listByPublisherAndDoc(payload)),
  countByPublisherAndDoc: async (payload: Payload<'countByPublisherAndDoc'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.countByPublisherAndDoc(payload)),
  checkPendingReview: async (payload: Payload<'checkPendingReview'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.checkPendingReview(payload)),
  checkMediaDuplicate: async (payload: Payload<'checkMediaDuplicate'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.checkMediaDuplicate(payload)),
  batchGetMediaCounts: async (payload: Payload<'batchGetMediaCounts'>) =>
    unwrapIpcResult(await desktopAPI.articlePublishes.batchGetMediaCounts(payload)),

  /** Asks the service for the state of paid orders. A failure is thrown without being shown. */
  syncOrders: async (payload: { brandId?: string; orderId?: string }) =>
    unwrapIpcResult(await desktopAPI.mediaDelivery.syncOrders(payload), { silent: true }),
}
