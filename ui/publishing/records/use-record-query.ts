import { useEffect, useEffectEvent, useState } from 'react'
import type { PublishSortKey } from '../../../common/publish-records'
import { type PublishTrackingNav, useWorkspaceStore } from '../../workspace-store'

const SEARCH_DEBOUNCE_MS = 300

export type SourceFilter = 'all' | 'direct' | 'toumei'

/** What the user has chosen in the list itself. */
interface RecordQuery {
  page: number
  sortBy: PublishSortKey
  source: SourceFilter
  keyword: string
}

export type RecordQueryControls = ReturnType<typeof useRecordQuery>

/** Holds the list's search, filter, order and page, and applies a request to show a certain record. */
export function useRecordQuery(
  navigation: PublishTrackingNav | null | undefined,
  onNavigationConsumed?: () => void,
) {
  const [query, setQuery] = useState<RecordQuery>({
    page: 1,
    sortBy: 'reference_count',
    source: 'all',
    keyword: '',
  })
  const [searchText, setSearchText] = useState('')
  const [highlightId, setHighlightId] = useState<string>()
  const narrow = (changes: Partial<RecordQuery>) => setQuery(current => ({ ...current, ...changes, page: 1 }))

  const [applied, setApplied] = useState<PublishTrackingNav>()
  if (navigation && navigation !== applied) {
    const keyword = navigation.searchKeyword?.trim() ?? ''
    const source =
      navigation.source === 'direct' || navigation.source === 'toumei' ? navigation.source : 'all'
    setApplied(navigation)
    setSearchText(keyword)
    setHighlightId(navigation.highlightRecordId)
    narrow({ keyword, source })
  }
  const consumeNavigation = useEffectEvent(() => {
    onNavigationConsumed?.()
    useWorkspaceStore.getState().consumePublishTrackingNav()
  })
  useEffect(() => {
    if (navigation) consumeNavigation()
  }, [navigation])

  const applySearchText = useEffectEvent(narrow)
  useEffect(() => {
    const keyword = searchText.trim()
    if (keyword === query.keyword) return
    const timer = setTimeout(() => applySearchText({ keyword }), SEARCH_DEBOUNCE_MS)
    return () => clearTimeout(timer)
  }, [searchText, query.keyword])

  return {
    query,
    /** The latest navigation request. Each one loads the list afresh, since it may follow new records. */
    navigation: applied,
    searchText,
    setSearchText,
    searchNow(text: string) {
      setSearchText(text)
      narrow({ keyword: text.trim() })
    },
    narrow,
    showPage: (page: number) => setQuery(current => ({ ...current, page })),
    highlightId,
    endHighlight: () => setHighlightId(undefined),
  }
}
