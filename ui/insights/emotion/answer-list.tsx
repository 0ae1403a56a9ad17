import { ShieldCheck } from 'lucide-react'
import type { EmotionAnswer, EmotionAnswerPage } from '../../../common/insights'
import { getPlatformName } from '../../../common/platform-names'
import { Badge } from '../../kit/badge'
import { formatBeijingTimestamp, formatWithDefault } from '../../kit/format'
import { text } from '../../texts'
import { BrandMarkedText } from '../answers/brand-names'
import { stripMarkdown } from '../answers/markdown-text'
import { ListPagination, Row, Rows, TabbedCard } from '../lists'
import type { Section } from '../use-section'
import { Facts, InsightEmptyState } from '../widgets'
import { EMOTION_ORDER, EMOTIONS, type Emotion, NEGATIVE } from './emotions'
import { ANSWERS_PAGE_SIZE } from './use-emotion-analysis'

const t = text('workspace')

const TABS = EMOTION_ORDER.map(value => ({
  value,
  label: t(`AIEmotionAnalysis.emotionCategory.${EMOTIONS[value].name}Answer`),
}))

export function AnswerList({
  data,
  loading,
  emotion,
  onEmotionChange,
  onPageChange,
  onOpen,
}: Section<EmotionAnswerPage & { emotion: Emotion }> & {
  emotion: Emotion
  onEmotionChange: (emotion: Emotion) => void
  onPageChange: (pageNo: number) => void
  onOpen: (id: string, emotion: Emotion) => void
}) {
  const empty =
    data?.emotion === NEGATIVE ? (
      <InsightEmptyState
        icon={<ShieldCheck className="text-success" />}
        title={t('AIEmotionAnalysis.negativeAnswerEmptyTitle')}
      />
    ) : (
      <InsightEmptyState />
    )
  return (
    <TabbedCard
      label={t('AIEmotionAnswerList.groupLabel')}
      options={TABS}
      value={emotion}
      onSelect={onEmotionChange}
    >
      <Rows loading={loading && !data?.item.length} empty={empty}>
        {data?.item.map(answer => (
          <AnswerRow key={answer.id} answer={answer} onOpen={() => onOpen(answer.id, data.emotion)} />
        )) ?? []}
      </Rows>
      {data && (
        <ListPagination
          current={data.page_info.page_no}
          total={data.page_info.total_item_count}
          pageSize={ANSWERS_PAGE_SIZE}
          onChange={onPageChange}
        />
      )}
    </TabbedCard>
  )
}

const AnswerRow = ({ answer, onOpen }: { answer: EmotionAnswer; onOpen: () => void }) => (
  <Row onClick={onOpen}>
    <span className="flex min-w-0 flex-1 flex-col gap-0.5 py-1 wrap-anywhere">
      <span className="flex justify-between gap-x-4 @max-2xl:flex-col @2xl:items-baseline">
        <span className="line-clamp-2">{answer.question || answer.title}</span>
        <Facts
          className="shrink-0"
          facts={[
            getPlatformName(answer.platform),
            formatBeijingTimestamp(answer.date_time, 'YYYY-MM-DD HH:mm'),
            `${t('AIEmotionAnswerList.quoteArticles')} ${formatWithDefault(answer.quote_articles)}`,
          ]}
        />
      </span>
      <span className="line-clamp-2 text-body-sm text-secondary-foreground">
        <BrandMarkedText text={stripMarkdown(answer.summary)} />
      </span>
      <span className="mt-1.5 flex flex-wrap gap-1.5 empty:hidden">
        <KeywordChips keywords={answer.positive_keywords} tone="success" />
        <KeywordChips keywords={answer.negative_keywords} tone="destructive" />
      </span>
    </span>
  </Row>
)

export const KeywordChips = ({ keywords, tone }: { keywords: string[]; tone: 'success' | 'destructive' }) =>
  [...new Set(keywords)].map(keyword => (
    <Badge key={keyword} tone={tone} className="h-auto min-h-5 shrink whitespace-normal">
      {keyword}
    </Badge>
  ))
