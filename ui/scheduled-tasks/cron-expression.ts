export type ScheduleMode = 'minute' | 'hour' | 'daily' | 'weekly' | 'monthly' | 'custom'

/** What the schedule editor shows. Times are "HH:MM"; a number is the empty text while its field is empty. */
export interface ScheduleValues {
  mode: ScheduleMode
  minuteInterval: number | ''
  hourInterval: number | ''
  dailyTime: string
  /** 0 is Sunday. */
  weeklyDays: number[]
  weeklyTime: string
  monthlyDay: number | ''
  monthlyTime: string
}

const DEFAULTS: ScheduleValues = {
  mode: 'daily',
  minuteInterval: 5,
  hourInterval: 1,
  dailyTime: '09:00',
  weeklyDays: [1],
  weeklyTime: '09:00',
  monthlyDay: 1,
  monthlyTime: '09:00',
}

const WEEKDAY_NAMES = ['周日', '周一', '周二', '周三', '周四', '周五', '周六']

export const fieldsOf = (expression: string) => expression.trim().split(/\s+/)
export const isStep = (field: string) => field.startsWith('*/')
const stepOf = (field: string) => field.slice(2)
const areAny = (...fields: string[]) => fields.every(field => field === '*')
/** Returns NaN when the field does not begin with a digit. */
const leadingNumber = (field: string) => Number(/^\d+/.exec(field)?.[0])
const isWeekday = (day: number) => Number.isInteger(day) && day >= 0 && day <= 6
const twoDigits = (field: string) => (/^\d$/.test(field) ? `0${field}` : field)
const timeOf = (hour: string, minute: string) => `${twoDigits(hour)}:${twoDigits(minute)}`

/** Maps an expression to the nearest mode of the editor. The month field is not read. */
export function parseCronExpression(expression: string): ScheduleValues {
  return { ...DEFAULTS, ...modeOf(fieldsOf(expression)) }
}

function modeOf(fields: string[]): Partial<ScheduleValues> {
  if (fields.length !== 5) return {}
  const [minute, hour, day, , weekday] = fields
  if (areAny(minute, hour, day, weekday)) return { mode: 'minute', minuteInterval: 1 }
  if (isStep(minute) && areAny(hour, day, weekday))
    return { mode: 'minute', minuteInterval: leadingNumber(stepOf(minute)) || 5 }
  if (isStep(hour) && minute === '0' && areAny(day, weekday))
    return { mode: 'hour', hourInterval: leadingNumber(stepOf(hour)) || 1 }
  if (hour === '*' || minute === '*') return { mode: 'custom' }

  const time = timeOf(hour, minute)
  if (areAny(day, weekday) && !isStep(hour) && !isStep(minute)) return { mode: 'daily', dailyTime: time }
  if (weekday !== '*' && day === '*') {
    const days = weekday.split(',').map(leadingNumber).filter(isWeekday)
    return { mode: 'weekly', weeklyDays: days.length ? days : [1], weeklyTime: time }
  }
  if (day !== '*' && !isStep(day) && weekday === '*')
    return { mode: 'monthly', monthlyDay: leadingNumber(day) || 1, monthlyTime: time }
  return { mode: 'custom' }
}

export function generateCronExpression(mode: Exclude<ScheduleMode, 'custom'>, values: ScheduleValues) {
  const upTo = (max: number, value: number | '') => Math.min(max, Math.max(1, Number(value)))
  const at = (time: string) => {
    const [hour, minute] = time.split(':')
    return `${minute || '00'} ${hour || '09'}`
  }
  switch (mode) {
    case 'minute':
      return values.minuteInterval === 1 ? '* * * * *' : `*/${upTo(60, values.minuteInterval)} * * * *`
    case 'hour':
      return `0 */${upTo(24, values.hourInterval)} * * *`
    case 'daily':
      return `${at(values.dailyTime)} * * *`
    case 'weekly':
      return `${at(values.weeklyTime)} * * ${values.weeklyDays.toSorted().join(',')}`
    case 'monthly':
      return `${at(values.monthlyTime)} ${upTo(31, values.monthlyDay)} * *`
  }
}

/** Compares two expressions by the leading numbers of their parts, so leading zeros make no difference. */
export function cronFieldsEqual(first: string, second: string) {
  const pairwise = (a: string[], b: string[], equal: (a: string, b: string) => boolean) =>
    a.length === b.length && a.every((part, index) => equal(part, b[index]))
  return pairwise(fieldsOf(first), fieldsOf(second), (a, b) =>
    pairwise(a.split(','), b.split(','), (a, b) => a === b || leadingNumber(a) === leadingNumber(b)),
  )
}

/** Reads an expression for the editor. One whose run times the editor could not write back counts as custom. */
export function readSchedule(expression: string): ScheduleValues {
  const values = parseCronExpression(expression)
  if (values.mode === 'custom') return values
  const written = generateCronExpression(values.mode, values)
  const hasOneTime = fieldsOf(written)
    .slice(0, 2)
    .every(field => /^\d+$/.test(field))
  const hasInterval = values.mode === 'minute' || values.mode === 'hour'
  const isFaithful = (hasInterval || hasOneTime) && normalize(written) === normalize(expression)
  return isFaithful ? values : { ...DEFAULTS, mode: 'custom' }
}

/** Removes the differences in spelling that do not change the run times. */
const normalize = (expression: string) =>
  fieldsOf(expression.replace(/\d+/g, digits => String(Number(digits))))
    .map(field => (field === '*/1' ? '*' : field.split(',').toSorted().join(',')))
    .join(' ')

/** Returns a short Chinese text for the schedule, or the expression itself when no wording fits. */
export function formatCronToReadable(expression: string) {
  const fields = expression.split(' ')
  if (fields.length !== 5) return expression
  const [minute, hour, day, month, weekday] = fields
  if (areAny(...fields)) return '每分钟'
  if (isStep(minute) && areAny(hour, day, month, weekday)) return `每${stepOf(minute)}分钟`
  if (isStep(hour) && minute === '0' && areAny(day, month, weekday)) return `每${stepOf(hour)}小时`
  if (!isNumber(minute)) return expression
  if (areAny(hour, day, month, weekday)) return Number(minute) ? `每小时的第${Number(minute)}分钟` : '每小时'
  const days = isNumber(hour) && month === '*' && wordDays(day, weekday)
  return days ? `${days} ${timeOf(hour, minute)}` : expression
}

const isNumber = (field: string) => /^\d+$/.test(field)

function wordDays(day: string, weekday: string): string | undefined {
  if (areAny(day, weekday)) return '每天'
  if (day === '*') return wordWeekdays(weekday)
  if (weekday !== '*') return
  if (isStep(day)) return `每隔${stepOf(day)}天`
  return /^[\d,-]+$/.test(day) ? `每月${day}日` : undefined
}

function wordWeekdays(weekday: string): string | undefined {
  const [, from, to] = /^(\d)-(\d)$/.exec(weekday)?.map(Number) ?? []
  if (from < to && to <= 6) return `${WEEKDAY_NAMES[from]}至${WEEKDAY_NAMES[to]}`
  const names = weekday.split(',').map(day => (isNumber(day) ? WEEKDAY_NAMES[Number(day)] : undefined))
  return names.every(Boolean) ? names.join('、') : undefined
}
