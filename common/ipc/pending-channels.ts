/**
 * Channels that the bridge offers but the main process does not handle yet; calling one rejects. Remove a channel
 * here when it gets its handler. The tests fail for any other channel without a handler.
 */
export const pendingChannels = [
  // Publish records
  'article-publishes:batchGetMediaCounts',
  'article-publishes:checkMediaDuplicate',
  'article-publishes:checkPendingReview',
  'article-publishes:countByPublisherAndDoc',
  'article-publishes:create',
  'article-publishes:delete',
  'article-publishes:listByBrand',
  'article-publishes:listByPublisherAndDoc',
  'article-publishes:update',
  'media-delivery:init-fulfillment',
  'media-delivery:sync-orders',

  // Publishing on own accounts
  'platformPublish:checkAuth',
  'platformPublish:listPlatforms',
  'platformPublish:publish',

  // Media catalogue and checkout
  'media-delivery:close-payment-transaction',
  'media-delivery:create-payment-transaction',
  'media-delivery:create-preview',
  'media-delivery:get-industries',
  'media-delivery:get-payment-transaction',
  'media-delivery:get-pinned-platforms',
  'media-delivery:get-platforms',
  'media-delivery:get-recommended-industries',
  'media-delivery:get-recommended-source-platforms',
  'media-delivery:toggle-pinned-platform',
] as const

export type PendingChannel = (typeof pendingChannels)[number]
