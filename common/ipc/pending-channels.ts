/**
 * Channels that the bridge offers but the main process does not handle yet; calling one rejects. Remove a channel
 * here when it gets its handler. The tests fail for any other channel without a handler.
 */
export const pendingChannels = [] as const

export type PendingChannel = (typeof pendingChannels)[number]
