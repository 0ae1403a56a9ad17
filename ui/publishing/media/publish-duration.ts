import { detailOf, type MediaPlatformItem } from '../../../common/media-delivery'
import { text } from '../../texts'
import type { CheckoutItem } from './checkout-payload'

const t = text('workspace')
const HOUR = 3600
const DAY = 86_400

const TIME_CODE_TEXTS = new Map([
  [1, t('mediaDelivery.duration.within1h')],
  [2, t('mediaDelivery.duration.within2h')],
  [12, t('mediaDelivery.duration.approx12h')],
  [24, t('mediaDelivery.duration.sameDay')],
  [48, t('mediaDelivery.duration.nextDay')],
  [49, t('mediaDelivery.duration.moreThan2Days')],
])

function formatSeconds(seconds: number) {
  if (seconds <= 0) return '当天'
  if (seconds <= HOUR) return '1小时内'
  return seconds <= DAY ? `${Math.round(seconds / HOUR)}小时` : `${Math.round(seconds / DAY)}天`
}

export function formatEstimatedPublishDuration(minSeconds: number, maxSeconds: number) {
  if (minSeconds <= 0 && maxSeconds <= 0) return t('mediaDelivery.duration.actual')
  const [from, to] = [minSeconds, maxSeconds].map(formatSeconds)
  if (from !== to) return `${from} ~ ${to}`
  return minSeconds > HOUR ? `约${from}` : from
}

/** Prefers the measured average. A news medium without one may state its own publication time. */
export function formatMediaPublishDuration(medium: MediaPlatformItem) {
  const seconds = detailOf(medium)?.avg_publish_time_seconds ?? 0
  const news = medium.resource_kind === 'news' ? medium.news_detail : undefined
  const stated =
    news?.publication_time_label?.trim() || TIME_CODE_TEXTS.get(Number(news?.publication_time_code))
  return seconds <= 0 && stated ? stated : formatEstimatedPublishDuration(seconds, seconds)
}

export function calculatePublishDurationSummary(items: readonly CheckoutItem[]) {
  const averages = items.map(item => item.avg_publish_time_seconds).filter(seconds => seconds > 0)
  const [min, max] = averages.length ? [Math.min(...averages), Math.max(...averages)] : [0, 0]
  return {
    min_publish_time_seconds: min,
    max_publish_time_seconds: max,
    estimated_duration_text: formatEstimatedPublishDuration(min, max),
  }
}
