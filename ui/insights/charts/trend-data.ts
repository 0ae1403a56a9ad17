import { format } from 'date-fns/format'
import { isValid } from 'date-fns/isValid'
import { zhCN } from 'date-fns/locale/zh-CN'
import { parseISO } from 'date-fns/parseISO'
import type { DayPoint } from '../../../common/insights'

export interface TrendSeries {
  name: string
  color: string
  points: DayPoint[]
}

/** One date with the value of each series, by the series' position. A series may have no value on a date. */
export interface TrendRow {
  date: string
  values: (number | undefined)[]
}

/** Returns one row for each date on which any series has a point, oldest first. */
export function pivotChartData(series: readonly TrendSeries[]): TrendRow[] {
  const valuesByDate = series.map(
    ({ points }) =>
      new Map(points.map(point => [point.date_time, point.no_answers ? undefined : point.rate])),
  )
  const dates = new Set(valuesByDate.flatMap(values => [...values.keys()]))
  return [...dates].sort().map(date => ({ date, values: valuesByDate.map(values => values.get(date)) }))
}

/** Formats "2026/12/24" or "2026-12-24" as "12月 24". Any other text is returned unchanged. */
export function formatChartDate(date: string) {
  const parsed = parseISO(date.replaceAll('/', '-'))
  return isValid(parsed) ? format(parsed, 'MMM d', { locale: zhCN }) : date
}
