import { format } from 'date-fns/format'
import { isValid } from 'date-fns/isValid'
import { zhCN } from 'date-fns/locale/zh-CN'
import { RotateCw } from 'lucide-react'
import type { MentionRecord } from '../../../common/insights'
import { Badge } from '../../kit/badge'
import { Button } from '../../kit/button'
import { oncePerDoubleClick } from '../../kit/double-click'
import { formatWithDefault, toBeijingWallClock } from '../../kit/format'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import {
  AnswerDialog,
  AnswerHeader,
  AnswerPanes,
  CopyAnswerButton,
  NoContent,
  QuestionBubble,
} from '../answers/answer-dialog'
import { AnswerMarkdown } from '../answers/answer-markdown'
import { referenceDate, SourceColumn } from '../answers/source-column'
import { questionTypeLabel } from './mention-table'
import { useBrandDetail } from './use-brand-detail'
import { isBeingAnalysed } from './use-brand-index'

const t = text('workspace')

function formatDialogDate(time: string) {
  const date = new Date(time)
  return isValid(date) ? format(toBeijingWallClock(date), 'PPpp', { locale: zhCN }) : '-'
}

export function AnswerDetailDialog({
  brandId,
  record,
  reanalyzing,
  onReanalyze,
  onClose,
}: {
  brandId: string
  record: MentionRecord
  reanalyzing: boolean
  onReanalyze: () => void
  onClose: () => void
}) {
  useTrackScreen('workspace_tab_insight_detail', { brandId, isModal: true })
  const { answer, loading, retry, sources } = useBrandDetail(brandId, record.result_id)

  const sourceColumn = (
    <SourceColumn
      count={t('bi.detail.articleCount', { count: sources.total })}
      articles={sources.articles}
      loading={sources.loading}
      emptyText={t('bi.detail.noArticles')}
      dateOf={article => referenceDate(article) || '-'}
      onScrollNearEnd={sources.loadMore}
      footer={
        sources.hasMore && (
          <p className="h-9 text-center text-caption leading-9 text-muted-foreground">
            {sources.loading && t('bi.loading')}
          </p>
        )
      }
    />
  )
  return (
    <AnswerDialog loading={loading} onRetry={retry} onClose={onClose}>
      {answer && (
        <>
          <AnswerHeader
            platform={formatWithDefault(answer.platform, String)}
            facts={[
              formatDialogDate(answer.date_time),
              <Badge key="type">{questionTypeLabel(answer.question_type)}</Badge>,
            ]}
          >
            {(reanalyzing || !isBeingAnalysed(record)) && (
              <Button
                variant="outline"
                size="sm"
                className="mr-1"
                busy={reanalyzing}
                onClick={oncePerDoubleClick(onReanalyze)}
              >
                <RotateCw />
                {t(reanalyzing ? 'bi.detail.reanalyzing' : 'bi.detail.reanalyze')}
              </Button>
            )}
            {answer.ai_answer && (
              <CopyAnswerButton
                answer={answer.ai_answer}
                onCopied={() =>
                  tracker.track('workspace_brand_insight_copy_answer', {
                    brand_id: brandId,
                    result_id: record.result_id,
                    platform: answer.platform,
                    content_length: answer.ai_answer.length,
                  })
                }
              />
            )}
          </AnswerHeader>
          <AnswerPanes sources={sourceColumn}>
            <QuestionBubble>{answer.question}</QuestionBubble>
            {answer.ai_answer ? <AnswerMarkdown markdown={answer.ai_answer} /> : <NoContent />}
          </AnswerPanes>
        </>
      )}
    </AnswerDialog>
  )
}
