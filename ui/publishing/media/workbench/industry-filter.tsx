import { Sparkles } from 'lucide-react'
import { useState } from 'react'
import { Badge } from '../../../kit/badge'
import { SearchInput } from '../../../kit/search-input'
import { text } from '../../../texts'
import { toggled } from '../../toggled'
import { CheckRow, MultiFilterChip } from './filter-chips'
import type { TabIndustries } from './use-brand-preferences'

const t = text('workspace')
const MOST_WITHOUT_SEARCH = 6

export function IndustryFilter({
  industries: { allIndustries, candidateIndustries },
  selected,
  onChange,
}: {
  industries: TabIndustries
  selected: string[]
  onChange(selected: string[]): void
}) {
  const [search, setSearch] = useState('')
  if (!allIndustries.length) return null

  const isSearchable = allIndustries.length > MOST_WITHOUT_SEARCH
  const searched = isSearchable ? search.trim().toLowerCase() : ''
  const matching = (names: string[]) => names.filter(name => name.toLowerCase().includes(searched))
  const recommended = matching(candidateIndustries)
  const others = matching(allIndustries.filter(name => !candidateIndustries.includes(name)))
  const row = (name: string) => (
    <CheckRow key={name} checked={selected.includes(name)} onToggle={() => onChange(toggled(selected, name))}>
      <span className="flex-1 truncate">{name}</span>
      {recommended.includes(name) && (
        <Badge tone="primary">
          <Sparkles />
          {t('mediaDelivery.filter.recommendBadge')}
        </Badge>
      )}
    </CheckRow>
  )

  return (
    <MultiFilterChip
      label={t('mediaDelivery.filter.industry')}
      heading={t('mediaDelivery.filter.moreIndustries')}
      count={selected.length}
      onClear={() => onChange([])}
    >
      {isSearchable && (
        <SearchInput
          className="m-1 mt-0"
          placeholder={t('mediaDelivery.filter.searchIndustryPlaceholder')}
          value={search}
          onChange={event => setSearch(event.target.value)}
          onClear={() => setSearch('')}
        />
      )}
      <div className="overflow-y-auto">
        {recommended.map(row)}
        {!search && recommended.length > 0 && others.length > 0 && <hr className="mx-2 my-1 border-border" />}
        {others.map(row)}
        {!recommended.length && !others.length && (
          <p className="py-4 text-center text-muted-foreground">
            {t('mediaDelivery.filter.noIndustriesFound')}
          </p>
        )}
      </div>
    </MultiFilterChip>
  )
}
