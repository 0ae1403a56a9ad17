import type { FileMatches } from '../../../common/knowledge-records'

export interface SearchRules {
  caseSensitive: boolean
  wholeWord: boolean
  useRegex: boolean
}

/** The fields of the workspace store that hold the search in the knowledge base. */
export interface SearchFields {
  globalSearchQuery: string
  globalSearchRules: SearchRules
  globalSearchResults: FileMatches[]
  /** True when the open file was reached from the search, so that going back returns there. */
  searchHistoryActive: boolean
}

export const initialSearchFields = (): SearchFields => ({
  globalSearchQuery: '',
  globalSearchRules: { caseSensitive: false, wholeWord: false, useRegex: false },
  globalSearchResults: [],
  searchHistoryActive: false,
})
