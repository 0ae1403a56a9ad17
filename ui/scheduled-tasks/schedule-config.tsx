import { Calendar, Clock, RefreshCw, Zap } from 'lucide-react'
import { useId, useState } from 'react'
import { cn } from '../kit/cn'
import { Select } from '../kit/select'
import { text } from '../texts'
import { cronFieldsEqual, generateCronExpression, readSchedule, type ScheduleValues } from './cron-expression'
import { Chip, isWithin, NumberChoice, NumberField } from './number-choice'

const t = text('workspace')

const MODES = [
  { mode: 'minute', icon: Zap, label: t('cron.schedule.everyMinute') },
  { mode: 'hour', icon: RefreshCw, label: t('cron.schedule.everyHour') },
  { mode: 'daily', icon: Clock, label: t('cron.schedule.daily') },
  { mode: 'weekly', icon: Calendar, label: t('cron.schedule.weekly') },
  { mode: 'monthly', icon: Calendar, label: t('cron.schedule.monthly') },
] as const

const INTERVALS = {
  minute: {
    presets: [1, 2, 5, 10, 15, 20, 30],
    max: 60,
    unit: t('cron.schedule.minutes'),
    error: t('cron.schedule.invalidMinuteInterval'),
  },
  hour: {
    presets: [1, 2, 3, 4, 6, 8, 12],
    max: 24,
    unit: t('cron.schedule.hours'),
    error: t('cron.schedule.invalidHourInterval'),
  },
}
const LAST_DAY_OF_MONTH = 31
const WEEKDAY_KEYS = [1, 2, 3, 4, 5, 6, 0] as const

/** The values of the other modes are always valid, because leaving a mode resets them. */
const isValid = ({ minuteInterval, hourInterval, weeklyDays, monthlyDay }: ScheduleValues) =>
  isWithin(minuteInterval, INTERVALS.minute.max) &&
  isWithin(hourInterval, INTERVALS.hour.max) &&
  isWithin(monthlyDay, LAST_DAY_OF_MONTH) &&
  weeklyDays.length > 0

/** Edits a cron expression. It reports only after the user has used a control, and only valid schedules. */
export function ScheduleConfig({
  value,
  onChange,
  onValidityChange,
}: {
  value: string
  onChange(expression: string): void
  onValidityChange(isValid: boolean): void
}) {
  const stored = readSchedule(value)
  const [invalidValues, setInvalidValues] = useState<ScheduleValues>()
  const values = invalidValues ?? stored
  const { mode } = values

  function change(changes: Partial<ScheduleValues>) {
    const next = { ...(changes.mode ? stored : values), ...changes }
    setInvalidValues(isValid(next) ? undefined : next)
    onValidityChange(isValid(next))
    if (next.mode === 'custom' || !isValid(next)) return
    const expression = generateCronExpression(next.mode, next)
    if (stored.mode === 'custom' || !cronFieldsEqual(expression, value)) onChange(expression)
  }

  return (
    <div className="flex flex-col gap-3">
      <div className="grid grid-cols-5 gap-1.5">
        {MODES.map(({ icon: Icon, label, ...choice }) => (
          <Chip key={label} aria-pressed={choice.mode === mode} onClick={() => change(choice)}>
            <Icon aria-hidden className="size-3.5" />
            {label}
          </Chip>
        ))}
      </div>
      {(mode === 'minute' || mode === 'hour') && (
        <NumberChoice
          label={t('cron.schedule.interval')}
          {...INTERVALS[mode]}
          presetLabel={interval => `${interval} ${INTERVALS[mode].unit}`}
          value={values[`${mode}Interval`]}
          onChange={interval => change({ [`${mode}Interval`]: interval })}
        />
      )}
      {mode === 'weekly' && (
        <WeekdayChoice days={values.weeklyDays} onChange={weeklyDays => change({ weeklyDays })} />
      )}
      {mode === 'monthly' && (
        <NumberField
          label={t('cron.schedule.dayOfMonth')}
          max={LAST_DAY_OF_MONTH}
          unit={t('cron.schedule.day')}
          error={t('cron.schedule.invalidMonthlyDay')}
          value={values.monthlyDay}
          onChange={monthlyDay => change({ monthlyDay })}
        />
      )}
      {(mode === 'daily' || mode === 'weekly' || mode === 'monthly') && (
        <TimePicker value={values[`${mode}Time`]} onChange={time => change({ [`${mode}Time`]: time })} />
      )}
      {mode === 'custom' && (
        <div>
          <p className="mb-1 text-body-sm font-semibold">{t('cron.schedule.cronExpression')}</p>
          <code className="block rounded-control bg-elevated px-3 py-1.5 text-body-sm">{value}</code>
          <p className="mt-1 text-caption text-muted-foreground">
            {t('cron.schedule.customExpressionNotEditable')}
          </p>
        </div>
      )}
    </div>
  )
}

const WeekdayChoice = ({ days, onChange }: { days: number[]; onChange(days: number[]): void }) => (
  <fieldset>
    <legend className="mb-1 text-body-sm font-semibold">
      {t('cron.schedule.weekdays')}
      {!days.length && (
        <span role="alert" className="ml-2 text-caption font-normal text-destructive">
          {t('cron.schedule.atLeastOneWeeklyDay')}
        </span>
      )}
    </legend>
    <div className="flex gap-1.5">
      {WEEKDAY_KEYS.map(day => (
        <Chip
          key={day}
          aria-pressed={days.includes(day)}
          className={cn(!days.length && 'border-destructive/40 bg-destructive-soft')}
          onClick={() => onChange(days.includes(day) ? days.filter(other => other !== day) : [...days, day])}
        >
          {t(`cron.schedule.weekdayLabels.${day}`)}
        </Chip>
      ))}
    </div>
  </fieldset>
)

const clockOptions = (length: number) =>
  Array.from({ length }, (_, index) => String(index).padStart(2, '0')).map(value => ({ value, label: value }))
const HOURS = clockOptions(24)
const MINUTES = clockOptions(60)

function TimePicker({ value, onChange }: { value: string; onChange(time: string): void }) {
  const labelId = useId()
  const [hour, minute] = value.split(':')
  return (
    <fieldset aria-labelledby={labelId} className="flex items-center gap-2 text-body-sm">
      <span id={labelId} className="text-secondary-foreground">
        {t('cron.schedule.executionTime')}
      </span>
      <Select
        aria-label="小时"
        className="w-20"
        options={HOURS}
        value={hour}
        onValueChange={hour => onChange(`${hour}:${minute}`)}
      />
      :
      <Select
        aria-label="分钟"
        className="w-20"
        options={MINUTES}
        value={minute}
        onValueChange={minute => onChange(`${hour}:${minute}`)}
      />
    </fieldset>
  )
}
