import { useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useState } from 'react'
import { text } from '../../texts'
import { useWorkspaceStore } from '../../workspace-store'
import { knowledgeApi } from '../knowledge-api'
import type { SearchRules } from './search-fields'

const t = text('workspace')

const DEBOUNCE_MS = 300
/** The search leaves out further lines of the files with the most. */
export const RESULT_LIMIT = 1000

interface SearchRequest {
  query: string
  rules: SearchRules
  searchId: string
}

function describeFailure(error: string) {
  if (error === 'INVALID_REGEX') return t('knowledge.search.invalidRegex')
  if (error.includes('Cannot find module')) return t('knowledge.search.serviceInitFailed')
  return t('knowledge.search.genericError')
}

/** Searches for the store's query whenever typing pauses, and keeps the results of the latest search in the store. */
export function useKnowledgeSearch(brandId: string) {
  const query = useWorkspaceStore(store => store.globalSearchQuery)
  const rules = useWorkspaceStore(store => store.globalSearchRules)
  const setResults = useWorkspaceStore(store => store.setGlobalSearchResults)
  const [request, setRequest] = useState<SearchRequest>()

  const { error, isFetching } = useQuery({
    queryKey: ['knowledge-search', brandId, request],
    enabled: !!request,
    async queryFn({ signal }) {
      const { rules, ...search } = request!
      const reply = await knowledgeApi.globalSearch({ brandId, limit: RESULT_LIMIT, ...search, ...rules })
      if (signal.aborted || (!reply.success && reply.aborted)) return null
      setResults(reply.success ? reply.data : [])
      if (!reply.success) throw new Error(reply.error)
      return null
    },
  })

  function reset() {
    setRequest(undefined)
    setResults([])
  }

  function performSearch(query: string, rules: SearchRules) {
    if (query.trim()) setRequest({ query, rules, searchId: `search-${brandId}-${Date.now()}` })
    else reset()
  }

  const searchAfterPause = useEffectEvent(performSearch)
  useEffect(() => {
    const timer = setTimeout(() => searchAfterPause(query, rules), DEBOUNCE_MS)
    return () => clearTimeout(timer)
  }, [query, rules])

  return {
    isLoading: isFetching,
    /** No reply to the current query and rules has arrived yet. */
    isPending: isFetching || request?.query !== query || request.rules !== rules,
    errorText: error && describeFailure(error.message),
    refresh: () => performSearch(query, rules),
    reset,
  }
}
