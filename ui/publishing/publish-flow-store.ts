import { create } from 'zustand'
import type { ArticleSource } from './prepare-article'

/** The article that is being published, until its flow closes. It outlives the screen that opened the flow. */
export const usePublishFlowStore = create<{ source?: ArticleSource }>(() => ({}))

export const openPublishFlow = (source: ArticleSource) => usePublishFlowStore.setState({ source })
export const closePublishFlow = () => usePublishFlowStore.setState({ source: undefined })
