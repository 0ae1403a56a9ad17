import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useLayoutEffect, useMemo } from 'react'
import { useLocation } from 'react-router'
import { useStore } from 'zustand'
import { desktopAPI } from '../bridge'
import { useAuth } from '../sign-in/auth-provider'
import { useWorkspaceStore } from '../workspace-store'
import { Conversations } from './conversations/conversations'
import { pendingInitialization } from './conversations/pending-initialization'
import { opportunitiesQuery } from './opportunities'
import { useBrand } from './use-brand'
import type { RouteState } from './use-route-state'

/** The area of the query keys to reload when the agent has changed a domain of data. */
const QUERY_AREAS: Record<string, string> = {
  brand_identity: 'brand',
  chats: 'chats',
  cron_tasks: 'cron_tasks',
  opportunities: 'opportunities',
}

/** The domains whose changes are announced to the brand configuration tab. */
const BRAND_DOMAINS = ['brand_identity', 'products', 'competitors', 'questions']

const NONE: never[] = []

/** Opens a brand: loads what the page shows of it, and restores or starts its conversation. */
export function useWorkspaceData(brandId: string) {
  const client = useQueryClient()
  const accountId = useAuth().user?.id ?? ''
  const conversations = useMemo(
    () => new Conversations(client, { brandId, accountId }),
    [client, brandId, accountId],
  )
  const {
    data: chats = NONE,
    isPending: lacksChats,
    isError: haveChatsFailed,
    refetch: reloadChats,
  } = useQuery(conversations.chats.query)
  const {
    data: opportunities = NONE,
    isPending: lacksOpportunities,
    isError: haveOpportunitiesFailed,
    refetch: reloadOpportunities,
  } = useQuery(opportunitiesQuery(brandId))
  const { brand, error, reload } = useBrand(brandId)
  const isDataLoaded = !!brand && !lacksChats && !lacksOpportunities

  const isNewBrand = (useLocation().state as RouteState)?.pending_init_chat
  useLayoutEffect(() => {
    if (isNewBrand) pendingInitialization.add(brandId)
  }, [isNewBrand, brandId])

  useLayoutEffect(() => {
    resetRightPanel()
    return conversations.open()
  }, [conversations])

  const state = useStore(conversations.store)
  const { isInitializing, activeChatId, isNewChat, isCreatingChat } = state
  const isUndecided = !activeChatId && !isNewChat && !isCreatingChat && !isInitializing
  const isRestoring = isUndecided && (!isDataLoaded || chats.length > 0)

  useEffect(() => {
    if (isDataLoaded && isInitializing) return conversations.initializeBrand()
  }, [conversations, isDataLoaded, isInitializing])

  useEffect(() => {
    if (isDataLoaded && isRestoring) void conversations.restore()
  }, [conversations, isDataLoaded, isRestoring])

  useEffect(() => {
    const logFailure = (error: unknown) => console.warn('Failed to watch the brand’s folder:', error)
    desktopAPI.brands.watch(brandId).catch(logFailure)
    return () => void desktopAPI.brands.unwatch().catch(logFailure)
  }, [brandId])

  useEffect(() => {
    const reloadDomain = (event: Event) => {
      const { domain } = (event as CustomEvent<{ domain: string }>).detail
      if (BRAND_DOMAINS.includes(domain)) dispatchEvent(new Event('velmora:brands-changed'))
      const area = QUERY_AREAS[domain]
      if (area) void client.invalidateQueries({ queryKey: [area] })
    }
    addEventListener('sync-domain-data', reloadDomain)
    return () => removeEventListener('sync-domain-data', reloadDomain)
  }, [client])

  return {
    ...state,
    conversations,
    chats,
    opportunities,
    reloadFailedChats: haveChatsFailed ? reloadChats : undefined,
    reloadFailedOpportunities: haveOpportunitiesFailed ? reloadOpportunities : undefined,
    isDataLoaded,
    isRestoring,
    brandError: brand ? null : error,
    reloadBrand: reload,
  }
}

const resetRightPanel = () =>
  useWorkspaceStore.setState({
    activeTab: 'knowledge',
    knowledgeItemId: null,
    knowledgeViewMode: 'list',
    globalSearchResults: [],
    viewingLocalFilePath: null,
  })
