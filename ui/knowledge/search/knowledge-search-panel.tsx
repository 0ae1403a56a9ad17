import {
  ArrowLeft,
  CaseSensitive,
  CircleAlert,
  CopyMinus,
  CopyPlus,
  ListX,
  RefreshCw,
  Regex,
  Search,
  WholeWord,
} from 'lucide-react'
import { useCallback, useDeferredValue, useEffect, useRef, useState } from 'react'
import type { Track } from '../../../common/usage-events'
import { escapePath } from '../../chat/files/file-paths'
import { navigateToFileReference } from '../../chat/files/file-references'
import { Input } from '../../kit/field'
import { IconButton } from '../../kit/icon-button'
import { PanelHeader } from '../../kit/panel-header'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import { FileGroup } from './file-group'
import type { SearchRules } from './search-fields'
import { RESULT_LIMIT, useKnowledgeSearch } from './use-knowledge-search'

const t = text('workspace')

const RULES = [
  ['caseSensitive', CaseSensitive],
  ['wholeWord', WholeWord],
  ['useRegex', Regex],
] as const

const headerButton = { side: 'bottom', className: '[&_svg]:size-4!' } as const

/** Searches the lines of all knowledge files. The query, the rules and the results outlive the panel. */
export function KnowledgeSearchPanel({ brandId, onBack }: { brandId: string; onBack(): void }) {
  const query = useWorkspaceStore(store => store.globalSearchQuery)
  const rules = useWorkspaceStore(store => store.globalSearchRules)
  const latestResults = useWorkspaceStore(store => store.globalSearchResults)
  // Drawing a thousand lines must not hold up the next key press.
  const results = useDeferredValue(latestResults)
  const search = useKnowledgeSearch(brandId)
  const [collapsedIds, setCollapsedIds] = useState<string[]>([])
  const isAllCollapsed = results.length > 0 && results.every(file => collapsedIds.includes(file.itemId))

  const input = useRef<HTMLInputElement>(null)
  useEffect(() => {
    input.current!.focus()
    input.current!.select() // Typing replaces the previous search.
  }, [])

  const track: Track = useCallback(
    (event, properties) => tracker.track(event, { brand_id: brandId, ...properties }),
    [brandId],
  )

  function back() {
    track('workspace_knowledge_search_back', { has_query: !!query.trim(), result_count: results.length })
    onBack()
  }

  function refresh() {
    track('workspace_knowledge_search_refresh')
    search.refresh()
  }

  function clear() {
    track('workspace_knowledge_search_clear', { result_count: results.length })
    useWorkspaceStore.setState({ globalSearchQuery: '' })
    search.reset()
    setCollapsedIds([])
    input.current!.focus()
  }

  function toggleRule(rule: keyof SearchRules) {
    useWorkspaceStore.setState({ globalSearchRules: { ...rules, [rule]: !rules[rule] } })
    track('workspace_knowledge_search_rule_toggle', { rule, enabled: !rules[rule] })
  }

  function toggleAll() {
    setCollapsedIds(isAllCollapsed ? [] : results.map(file => file.itemId))
    track('workspace_knowledge_search_collapse_all', { collapsed_all: !isAllCollapsed })
  }

  const collapse = useCallback(
    (itemId: string, collapsed: boolean) => {
      setCollapsedIds(ids => (collapsed ? [...ids, itemId] : ids.filter(id => id !== itemId)))
      track('workspace_knowledge_search_file_collapse', { collapsed })
    },
    [track],
  )

  const openLine = useCallback(
    (filePath: string, lineNumber: number) => {
      track('workspace_knowledge_search_result_click', { file_path: filePath, line_number: lineNumber })
      navigateToFileReference(`${escapePath(filePath)}#L${lineNumber}`, { extra: { from_search: true } })
    },
    [track],
  )

  function summary() {
    const matches = results.reduce((sum, file) => sum + file.matches.length, 0)
    const found = t('knowledge.search.matchesSummary', { count: results.length, matches })
    if (matches) return matches < RESULT_LIMIT ? found : `${found}，可能还有更多`
    const isSearching = search.isPending || results !== latestResults
    return t(isSearching ? 'knowledge.search.searching' : 'knowledge.search.noResults')
  }

  return (
    <section aria-label={t('knowledge.search.title')} className="absolute inset-0 flex flex-col select-none">
      <PanelHeader
        className="pr-(--page-inset,--spacing(2)) pl-[calc(var(--page-inset,--spacing(4))_-_--spacing(2))]"
        leading={
          <IconButton label={t('knowledge.editor.back')} {...headerButton} onClick={back}>
            <ArrowLeft />
          </IconButton>
        }
        title={t('knowledge.search.title')}
        actions={
          <>
            <IconButton label={t('knowledge.search.refresh')} {...headerButton} onClick={refresh}>
              <RefreshCw />
            </IconButton>
            <IconButton label={t('knowledge.search.clear')} {...headerButton} onClick={clear}>
              <ListX />
            </IconButton>
            <IconButton
              label={t(isAllCollapsed ? 'knowledge.search.expandAll' : 'knowledge.search.collapseAll')}
              {...headerButton}
              disabled={!results.length}
              onClick={toggleAll}
            >
              {isAllCollapsed ? <CopyPlus /> : <CopyMinus />}
            </IconButton>
          </>
        }
      />

      <div className="relative mx-(--page-inset,--spacing(3)) mt-3 flex items-center">
        <Search aria-hidden className="pointer-events-none absolute left-3 size-4 text-muted-foreground" />
        <Input
          ref={input}
          aria-label={t('knowledge.search.placeholder')}
          placeholder={t('knowledge.search.placeholder')}
          spellCheck={false}
          className="pr-22 pl-9"
          value={query}
          onChange={event => useWorkspaceStore.setState({ globalSearchQuery: event.target.value })}
        />
        <div className="absolute right-1.5 flex gap-0.5">
          {RULES.map(([rule, Icon]) => (
            <IconButton
              key={rule}
              label={t(`knowledge.search.${rule}`)}
              size="icon-xs"
              side="bottom"
              aria-pressed={rules[rule]}
              className="aria-pressed:bg-primary-soft aria-pressed:text-primary"
              // Typing continues in the field. The next space would press a focused button again.
              onMouseDown={event => {
                event.preventDefault()
                input.current!.focus()
              }}
              onClick={() => toggleRule(rule)}
            >
              <Icon className="size-4" />
            </IconButton>
          ))}
        </div>
      </div>
      <div className="mx-(--page-inset,--spacing(4)) mt-1 h-0.5 shrink-0">
        {search.isLoading && (
          <div role="progressbar" aria-label={t('knowledge.search.searching')} className="late h-full">
            <div className="h-full animate-pulse rounded-full bg-primary" />
          </div>
        )}
      </div>

      {search.errorText ? (
        <p
          role="alert"
          className="flex items-center gap-1.5 px-(--page-inset,--spacing(5)) py-1 text-caption text-destructive"
        >
          <CircleAlert className="size-3.5 shrink-0" />
          <span className="truncate">{search.errorText}</span>
        </p>
      ) : (
        query.trim() && (
          <>
            <p
              role="status"
              className="px-(--page-inset,--spacing(5)) py-1 text-caption text-muted-foreground"
            >
              {summary()}
            </p>
            <ul className="min-h-0 flex-1 overflow-y-auto px-(--page-inset,--spacing(3)) pb-3">
              {results.map(file => (
                <FileGroup
                  key={file.itemId}
                  file={file}
                  isCollapsed={collapsedIds.includes(file.itemId)}
                  onCollapse={collapse}
                  onOpenLine={openLine}
                />
              ))}
            </ul>
          </>
        )
      )}
    </section>
  )
}
