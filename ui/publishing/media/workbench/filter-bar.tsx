import { Check, RotateCcw } from 'lucide-react'
import { useRef, useState } from 'react'
import type { MediaKind } from '../../../../common/media-delivery'
import { Button } from '../../../kit/button'
import { SearchInput } from '../../../kit/search-input'
import { Hint } from '../../../kit/tooltip'
import { text } from '../../../texts'
import { toggled } from '../../toggled'
import { CheckRow, FilterChip, MultiFilterChip, rowStyles } from './filter-chips'
import {
  FANS_TIER_OPTIONS,
  hasActiveFilters,
  type MediaFilters,
  PUBLISH_TIME_OPTIONS,
  SUPPORTED_AI_PLATFORMS,
} from './filters'
import { IndustryFilter } from './industry-filter'
import type { TabIndustries } from './use-brand-preferences'

const t = text('workspace')
const TYPING_PAUSE_MS = 300

interface Props {
  activeTab: MediaKind
  industries: TabIndustries
  filters: MediaFilters
  onChange(changes: Partial<MediaFilters>): void
  onReset(): void
}

export function WorkbenchFilterBar(props: Props) {
  const { activeTab, industries, filters, onChange, onReset } = props
  const { aiPlatforms, fansNumCodes } = filters
  const field = useKeywordField(props)
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-2 px-6 py-2.5">
      <IndustryFilter
        industries={industries}
        selected={filters.selectedIndustries}
        onChange={selectedIndustries => onChange({ selectedIndustries })}
      />
      <MultiFilterChip
        label={t('mediaDelivery.filter.aiPlatform')}
        heading={t('mediaDelivery.filter.aiPlatformSelect')}
        count={aiPlatforms.length}
        onClear={() => onChange({ aiPlatforms: [] })}
      >
        {SUPPORTED_AI_PLATFORMS.map(({ code, name, icon }) => (
          <CheckRow
            key={code}
            checked={aiPlatforms.includes(code)}
            onToggle={() => onChange({ aiPlatforms: toggled(aiPlatforms, code) })}
          >
            <img src={icon} alt="" className="size-4.5 rounded-[4px]" />
            {name}
          </CheckRow>
        ))}
      </MultiFilterChip>
      {activeTab === 'self_media' && (
        <MultiFilterChip
          label={t('mediaDelivery.filter.fansNum')}
          heading={t('mediaDelivery.filter.fansNumSelect')}
          count={fansNumCodes.length}
          onClear={() => onChange({ fansNumCodes: [] })}
        >
          {FANS_TIER_OPTIONS.map(code => (
            <CheckRow
              key={code}
              checked={fansNumCodes.includes(code)}
              onToggle={() => onChange({ fansNumCodes: toggled(fansNumCodes, code) })}
            >
              {t(`mediaDelivery.filter.fansTiers.${code}`)}
            </CheckRow>
          ))}
        </MultiFilterChip>
      )}
      <PublishTimeFilter
        tier={filters.publishTimeTier}
        onChange={publishTimeTier => onChange({ publishTimeTier })}
      />
      {hasActiveFilters({ ...filters, keyword: field.text }) && (
        <Hint text={t('mediaDelivery.filter.resetFiltersTip')}>
          <Button
            variant="ghost"
            size="sm"
            onClick={() => {
              field.discardTyped()
              onReset()
            }}
          >
            <RotateCcw />
            {t('mediaDelivery.filter.resetFilters')}
          </Button>
        </Hint>
      )}
      <SearchInput
        className="ml-auto max-w-55 grow basis-36"
        placeholder={t(
          activeTab === 'news'
            ? 'mediaDelivery.filter.searchNewsPlaceholder'
            : 'mediaDelivery.filter.searchSelfMediaPlaceholder',
        )}
        // The main process refuses longer ones.
        maxLength={100}
        value={field.text}
        onChange={event => field.type(event.target.value)}
        onClear={() => field.submit('')}
      />
    </div>
  )
}

/** Shows typed text at once and hands it to the tab in which it was typed after a pause. */
function useKeywordField({ activeTab, filters, onChange }: Props) {
  const [typed, setTyped] = useState<{ tab: MediaKind; text: string }>()
  const timer = useRef<number>(undefined)
  function discardTyped() {
    clearTimeout(timer.current)
    setTyped(undefined)
  }
  function submit(keyword: string) {
    discardTyped()
    onChange({ keyword })
  }
  function type(text: string) {
    clearTimeout(timer.current)
    setTyped({ tab: activeTab, text })
    timer.current = window.setTimeout(submit, TYPING_PAUSE_MS, text)
  }
  return { text: typed?.tab === activeTab ? typed.text : filters.keyword, type, submit, discardTyped }
}

type Tier = MediaFilters['publishTimeTier']

function PublishTimeFilter({ tier, onChange }: { tier: Tier; onChange(tier: Tier): void }) {
  const [open, setOpen] = useState(false)
  const labelOf = (option: Tier) => t(`mediaDelivery.filter.publishTiers.${option ?? 'all'}`)
  const choose = (option: Tier) => {
    onChange(option === tier ? undefined : option)
    setOpen(false)
  }
  return (
    <FilterChip
      open={open}
      onOpenChange={setOpen}
      isSet={!!tier}
      label={tier ? labelOf(tier) : t('mediaDelivery.filter.publishTime')}
      heading={t('mediaDelivery.filter.publishTimeSelect')}
      action={
        tier && (
          <Button variant="ghost" size="xs" onClick={() => choose(undefined)}>
            {t('mediaDelivery.filter.resetSelection')}
          </Button>
        )
      }
    >
      {PUBLISH_TIME_OPTIONS.map(option => (
        <button
          key={option ?? 'all'}
          type="button"
          aria-pressed={option === tier}
          className={rowStyles}
          onClick={() => choose(option)}
        >
          {labelOf(option)}
          {option === tier && <Check className="ml-auto size-3.5 text-primary" />}
        </button>
      ))}
    </FilterChip>
  )
}
