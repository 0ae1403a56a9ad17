/**
 * Channels that the bridge offers but the main process does not handle yet; calling one rejects. Remove a channel
 * here when it gets its handler. The tests fail for any other channel without a handler.
 */
export const pendingChannels = [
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
