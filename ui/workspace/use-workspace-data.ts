import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useLayoutEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { brandsApi } from '../brands/brands-api'
import { tellOfMissingMaterial } from '../brands/create-brand'
import { desktopAPI } from '../bridge'
import { useAuth } from '../sign-in/auth-provider'
import { useWorkspaceStore } from '../workspace-store'
import { Conversations } from './conversations/conversations'
import { opportunitiesQuery } from './opportunities'
import { useBrand } from './use-brand'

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

/** How often to ask whether a new brand's files have all been imported. */
const SETUP_INTERVAL_MS = 1000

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
  const { data: setup, isPending: lacksSetup } = useQuery({
    queryKey: ['brand-setup', brandId],
    queryFn: () => brandsApi.getSetup(brandId),
    refetchInterval: ({ state }) => state.data?.isImporting && SETUP_INTERVAL_MS,
  })
  const { brand, error, reload } = useBrand(brandId)
  const isDataLoaded = !!brand && !lacksChats && !lacksOpportunities && !lacksSetup

  useLayoutEffect(() => {
    resetRightPanel()
    return conversations.open()
  }, [conversations])

  useLayoutEffect(() => {
    if (setup) conversations.store.setState({ isInitializing: true })
  }, [conversations, setup])
  const isMaterialThere = !!setup && !setup.isImporting
  useEffect(() => {
    if (isMaterialThere) tellOfMissingMaterial(setup)
  }, [isMaterialThere, setup])

  const state = useStore(conversations.store)
  const { isInitializing, activeChatId, isNewChat, isCreatingChat } = state
  const isUndecided = !activeChatId && !isNewChat && !isCreatingChat && !isInitializing
  const isRestoring = isUndecided && (!isDataLoaded || chats.length > 0)

  useEffect(() => {
    if (isDataLoaded && isInitializing && isMaterialThere) return conversations.initializeBrand()
  }, [conversations, isDataLoaded, isInitializing, isMaterialThere])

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
    isImporting: !!setup?.isImporting,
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
