import type { EmotionAnswerDetail } from '../../../common/insights'
import { getPlatformName } from '../../../common/platform-names'
import { Badge } from '../../kit/badge'
import { cn } from '../../kit/cn'
import { formatBeijingTimestamp, formatWithDefault } from '../../kit/format'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import {
  AnswerDialog,
  AnswerHeader,
  AnswerPanes,
  CopyAnswerButton,
  QuestionBubble,
} from '../answers/answer-dialog'
import { AnswerMarkdown } from '../answers/answer-markdown'
import { referenceDate, SourceColumn } from '../answers/source-column'
import { KeywordChips } from './answer-list'
import { EMOTIONS, type Emotion } from './emotions'
import { useEmotionDetail } from './use-emotion-analysis'

const t = text('workspace')

export function EmotionAnswerDetailDialog({
  brandId,
  id,
  emotion,
  onClose,
}: {
  brandId: string
  id: string
  /** The category of the list that the answer was opened from. */
  emotion: Emotion
  onClose: () => void
}) {
  useTrackScreen('workspace_tab_emotion_detail', { brandId, isModal: true })
  const { answer, loading, retry, references, referencesLoading } = useEmotionDetail(brandId, id)
  const event = { brand_id: brandId, result_id: id }
  const platform = getPlatformName(answer?.platform ?? '')

  function close() {
    tracker.track('workspace_emotion_analysis_close_detail', event)
    onClose()
  }
  const sources = (
    <SourceColumn
      count={t('AIEmotionAnalysis.articleModal.total', {
        count: references?.page_info.total_item_count ?? 0,
      })}
      articles={references?.items ?? []}
      loading={referencesLoading}
      dateOf={referenceDate}
      onOpen={({ title, source, ref_url: url }) =>
        tracker.track('workspace_emotion_analysis_click_source', {
          ...event,
          title,
          source_domain: URL.canParse(url) ? new URL(url).hostname : source,
          url,
        })
      }
    />
  )
  const badge = (
    <Badge className={cn('text-white', EMOTIONS[emotion].badge)}>
      {t(`AIEmotionAnalysis.emotionCategory.${EMOTIONS[emotion].name}`)}
    </Badge>
  )
  return (
    <AnswerDialog loading={loading} onRetry={retry} onClose={close}>
      {answer?.ai_answer && (
        <>
          <AnswerHeader platform={platform} facts={[formatBeijingTimestamp(answer.date_time), badge]}>
            <CopyAnswerButton
              answer={answer.ai_answer}
              onCopied={() =>
                tracker.track('workspace_emotion_analysis_copy_answer', {
                  ...event,
                  platform,
                  content_length: answer.ai_answer.length,
                })
              }
            />
          </AnswerHeader>
          <AnswerPanes sources={sources}>
            <KeywordTable answer={answer} />
            <QuestionBubble>{formatWithDefault(answer.question, String)}</QuestionBubble>
            {answer.product_name && (
              <p className="-mt-3 text-right text-caption text-muted-foreground">{answer.product_name}</p>
            )}
            <AnswerMarkdown markdown={answer.ai_answer} />
          </AnswerPanes>
        </>
      )}
    </AnswerDialog>
  )
}

const KEYWORD_ROWS = [
  { field: 'positive_keywords', label: t('AIEmotionAnalysis.positiveKeywords'), tone: 'success' },
  { field: 'negative_keywords', label: t('AIEmotionAnalysis.negativeKeywords'), tone: 'destructive' },
] as const

const KeywordTable = ({ answer }: { answer: EmotionAnswerDetail }) => (
  <dl className="space-y-2 border-b border-border pb-4 empty:hidden">
    {KEYWORD_ROWS.filter(({ field }) => answer[field].length).map(({ field, label, tone }) => (
      <div key={field} className="flex gap-4">
        <dt className="shrink-0 text-body-sm text-muted-foreground">{label}</dt>
        <dd className="flex flex-wrap gap-1.5">
          <KeywordChips keywords={answer[field]} tone={tone} />
        </dd>
      </div>
    ))}
  </dl>
)
