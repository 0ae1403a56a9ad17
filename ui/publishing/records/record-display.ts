import { Megaphone, UserCheck } from 'lucide-react'
import { MAX_CHECK_COUNT, type PublishRecord } from '../../../common/publish-records'
import { sliceText } from '../../../common/slice-text'
import type { Tone } from '../../kit/badge'
import { DEFAULT_CONTENT } from '../../kit/format'
import { text } from '../../texts'

const t = text('workspace')

const LONGEST_SHOWN_URL = 60

export const displayStatus = ({ status, check_count }: Pick<PublishRecord, 'status' | 'check_count'>) =>
  status === 'pending_review' && check_count >= MAX_CHECK_COUNT ? 'check_exhausted' : status

interface StatusLook {
  tone: Tone
  label: string
  explanation?: string
}

const published: StatusLook = {
  tone: 'success',
  label: t('pi.publishTracking.publishStatusPublished'),
  explanation: t('pi.publishTracking.statusTooltipPublished'),
}

const STATUS_LOOKS: Record<ReturnType<typeof displayStatus>, StatusLook> = {
  published,
  recorded: published,
  pending_review: {
    tone: 'warning',
    label: t('pi.publishTracking.publishStatusPendingReview'),
    explanation: t('pi.publishTracking.statusTooltipPendingReview'),
  },
  rejected: {
    tone: 'destructive',
    label: t('pi.publishTracking.publishStatusRejected'),
    explanation: t('pi.publishTracking.statusTooltipRejected'),
  },
  check_exhausted: {
    tone: 'neutral',
    label: t('pi.publishTracking.publishStatusCheckExhausted'),
    explanation: t('pi.publishTracking.statusTooltipCheckExhausted'),
  },
  pending: {
    tone: 'warning',
    label: t('pi.publishTracking.publishStatusPending'),
    explanation: t('pi.publishTracking.statusTooltipPending'),
  },
  processing: {
    tone: 'info',
    label: t('pi.publishTracking.publishStatusProcessing'),
    explanation: t('pi.publishTracking.statusTooltipProcessing'),
  },
  failed: { tone: 'destructive', label: t('pi.publishTracking.publishStatusFailed') },
}

/** A later version of the application may have stored a status that this one does not know. */
export const statusLook = (record: PublishRecord) =>
  STATUS_LOOKS[displayStatus(record)] ?? STATUS_LOOKS.check_exhausted

/** The marks that tell own articles from paid placements, in the rows and in the source filter. */
export const SOURCE_MARKS = {
  direct: { Icon: UserCheck, color: 'text-chart-8!', label: t('pi.publishTracking.sourceDirect') },
  toumei: { Icon: Megaphone, color: 'text-chart-1!', label: t('pi.publishTracking.sourceToumei') },
}

export const isPaid = (record: PublishRecord) => record.source === 'toumei'

export const isRefusedPlacement = (record: PublishRecord) =>
  isPaid(record) && (record.status === 'failed' || record.status === 'rejected')

export const mediumName = (record: PublishRecord) =>
  record.media_name || record.content_channel_name || DEFAULT_CONTENT

/** An article under review is only visible at its preview address. */
export const getDisplayUrl = ({ status, preview_url, publish_url }: PublishRecord) =>
  ((status === 'pending_review' && preview_url) || publish_url || '').trim()

export const truncateUrl = (url: string) =>
  url.length > LONGEST_SHOWN_URL ? `${sliceText(url, 0, LONGEST_SHOWN_URL)}...` : url
