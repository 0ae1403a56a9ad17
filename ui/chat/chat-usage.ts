import { useWorkspaceStore } from '../workspace-store'

export const currentBrandId = () => useWorkspaceStore.getState().currentBrand?.id ?? ''

/** The properties that the usage events of a conversation share. */
export const threadProperties = (threadId: string | null | undefined) => ({
  thread_id: threadId ?? '',
  brand_id: currentBrandId(),
})

export const messageProperties = (threadId: string | null | undefined, messageId: string | undefined) => ({
  ...threadProperties(threadId),
  message_id: messageId ?? '',
})
