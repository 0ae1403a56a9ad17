import { useQuery } from '@tanstack/react-query'
import { Segmented } from '../kit/segmented'
import { Select } from '../kit/select'
import { text } from '../texts'
import { platformsApi } from './platforms-api'
import { computeTimeRange, findClosestPreset, getDaysFromRange, TIME_RANGE_PRESET_KEYS } from './time-range'
import { ALL_PLATFORMS, ALL_QUESTION_TYPES, type FilterControls } from './use-insight-filter'

const t = text('workspace')

export const QUESTION_TYPE_OPTIONS = [
  { value: ALL_QUESTION_TYPES, label: t('bi.questionType.all') },
  { value: 0, label: t('bi.questionType.recommend') },
  { value: 1, label: t('bi.questionType.comparison') },
  { value: 2, label: t('bi.questionType.evaluation') },
]

const presets = TIME_RANGE_PRESET_KEYS.map(({ days, key }) => ({ value: days, label: t(key) }))

function usePlatformOptions() {
  const { data: platforms = [] } = useQuery({
    queryKey: ['insight-platforms'],
    queryFn: platformsApi.list,
    // Once the list has entries, it is kept for as long as the page lives.
    gcTime: Infinity,
    staleTime: query => (query.state.data?.length ? Infinity : 0),
  })
  return [
    { value: ALL_PLATFORMS, label: t('bi.allPlatforms') },
    ...platforms.map(({ code, name }) => ({ value: code, label: name })),
  ]
}

export function InsightHeader({
  title,
  subtitle,
  questionTypeOptions,
  ...controls
}: FilterControls & {
  title: string
  subtitle: string
  /** Without options there is no question-type select. */
  questionTypeOptions?: typeof QUESTION_TYPE_OPTIONS
}) {
  const platformOptions = usePlatformOptions()
  const choosePreset = (days: number) => controls.onTimeRangeChange(computeTimeRange(days))
  return (
    <header className="mb-2">
      <h1 className="text-display">{title}</h1>
      <p className="line-clamp-2 text-secondary-foreground">{subtitle}</p>
      <div className="mt-4 flex flex-wrap justify-between gap-2">
        <Segmented
          aria-label={t('bi.presets.groupLabel')}
          options={presets}
          value={findClosestPreset(getDaysFromRange(controls.timeRange))}
          onValueChange={choosePreset}
          onReselect={choosePreset}
        />
        <div className="flex min-w-0 gap-2">
          {questionTypeOptions && (
            <Select
              aria-label={t('bi.questionType.label')}
              className="w-28"
              options={questionTypeOptions}
              value={controls.questionType}
              onValueChange={controls.onQuestionTypeChange}
            />
          )}
          <Select
            aria-label={t('bi.platform.label')}
            className="w-32"
            options={platformOptions}
            value={controls.platformCode}
            onValueChange={controls.onPlatformCodeChange}
          />
        </div>
      </div>
    </header>
  )
}
