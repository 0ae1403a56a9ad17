import type { MentionRecord } from '../../../common/insights'
import { Badge } from '../../kit/badge'
import { formatBeijingTimestamp, formatWithDefault } from '../../kit/format'
import { text } from '../../texts'
import { QUESTION_TYPE_OPTIONS } from '../insight-header'
import { ListPagination, Row, Rows, TabbedCard } from '../lists'
import type { Paging } from '../use-section'
import { Facts, InsightEmptyState } from '../widgets'
import type { MentionType } from './use-brand-index'

const t = text('workspace')

const MENTION_TYPE_OPTIONS = [
  { value: 'mentioned', label: t('bi.mentionRecords') },
  { value: 'unmentioned', label: t('bi.unmentionRecords') },
] as const

const STATUS_BADGES = {
  pending: <Badge tone="warning">{t('bi.status.pending')}</Badge>,
  processing: (
    <Badge tone="info">
      <span className="size-1.5 animate-pulse rounded-full bg-current" />
      {t('bi.status.processing')}
    </Badge>
  ),
  failed: <Badge tone="destructive">{t('bi.status.failed')}</Badge>,
}

/** An answer without a question type counts as a recommendation. */
export const questionTypeLabel = (type: number | null) =>
  QUESTION_TYPE_OPTIONS.find(({ value }) => value === (type ?? 0))?.label

export const BrandIndexMentionTable = ({
  records,
  loading,
  paging,
  mentionType,
  onMentionTypeChange,
  onPageChange,
  onOpen,
}: {
  records: MentionRecord[]
  loading: boolean
  paging: Paging
  mentionType: MentionType
  onMentionTypeChange: (type: MentionType) => void
  onPageChange: (pageNo: number, pageSize: number) => void
  onOpen: (record: MentionRecord) => void
}) => (
  <TabbedCard
    label={t('bi.mentionTypeGroupLabel')}
    options={MENTION_TYPE_OPTIONS}
    value={mentionType}
    onSelect={onMentionTypeChange}
  >
    <Rows loading={loading} empty={<InsightEmptyState title={t('bi.noDataRecords')} />}>
      {records.map(record => (
        <Row
          key={record.result_id}
          aria-label={t('bi.viewDetailAria', { question: record.question })}
          onClick={() => onOpen(record)}
        >
          <span className="min-w-0 flex-1">
            <span className="line-clamp-2 wrap-anywhere">{record.question}</span>
            <Facts
              facts={[
                questionTypeLabel(record.question_type),
                formatWithDefault(record.model, String),
                formatBeijingTimestamp(record.date_time, 'YYYY-MM-DD HH:mm') || '-',
              ]}
            />
          </span>
          {record.analysis_status && STATUS_BADGES[record.analysis_status]}
        </Row>
      ))}
    </Rows>
    <ListPagination {...paging} onChange={onPageChange} />
  </TabbedCard>
)
