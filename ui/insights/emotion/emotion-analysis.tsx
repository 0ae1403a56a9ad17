import { useState } from 'react'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import { DashboardNotices } from '../dashboard-notices'
import { InsightHeader } from '../insight-header'
import { type InsightFilter, useInsightFilter } from '../use-insight-filter'
import { InsightPage } from '../widgets'
import { AnswerList } from './answer-list'
import { EmotionAnswerDetailDialog } from './emotion-answer-dialog'
import { EmotionKeywordCloud, EmotionOverview, EmotionTrend } from './emotion-figures'
import { EMOTIONS, type Emotion } from './emotions'
import { EmotionPlatformCompare, EmotionRank } from './share-charts'
import { ANSWERS_PAGE_SIZE, useEmotionAnalysis } from './use-emotion-analysis'

const t = text('workspace')

/** The tab that shows how well AI answers speak of the brand. */
export function EmotionAnalysis({ brandId }: { brandId: string }) {
  useTrackScreen('workspace_tab_emotion', { brandId })
  const { filter, controls, moveToToday } = useInsightFilter('emotion', brandId)
  return (
    <InsightPage brandId={brandId}>
      <InsightHeader
        title={t('AIEmotionAnalysis.title')}
        subtitle={t('AIEmotionAnalysis.subtitle')}
        {...controls}
      />
      <DashboardNotices brandId={brandId} onReload={moveToToday} />
      <Sections filter={filter} />
    </InsightPage>
  )
}

function Sections({ filter }: { filter: InsightFilter }) {
  const { brandId } = filter
  const analysis = useEmotionAnalysis(filter)
  const [opened, setOpened] = useState<{ id: string; emotion: Emotion }>()
  const eventOf = (emotion: Emotion) => ({ brand_id: brandId, emotion_type: EMOTIONS[emotion].name })
  return (
    <>
      <EmotionOverview {...analysis.overview} />
      <div className="grid gap-4 @3xl:grid-cols-[5fr_3fr]">
        <EmotionTrend {...analysis.trend} />
        <EmotionKeywordCloud
          {...analysis.keywords}
          emotion={analysis.keywordEmotion}
          onEmotionChange={emotion => {
            analysis.showKeywords(emotion)
            tracker.track('workspace_emotion_analysis_keyword_tab_click', eventOf(emotion))
          }}
        />
      </div>
      <AnswerList
        {...analysis.answers}
        emotion={analysis.answerEmotion}
        onEmotionChange={emotion => {
          analysis.showAnswers(emotion)
          tracker.track('workspace_emotion_analysis_answer_tab_click', eventOf(emotion))
        }}
        onPageChange={current => {
          analysis.showPage(current)
          tracker.track('workspace_emotion_analysis_pagination_change', {
            ...eventOf(analysis.answerEmotion),
            current,
            page_size: ANSWERS_PAGE_SIZE,
          })
        }}
        onOpen={(id, emotion) => setOpened({ id, emotion })}
      />
      <div className="grid gap-4 @4xl:grid-cols-2">
        <EmotionPlatformCompare {...analysis.platforms} />
        <EmotionRank {...analysis.ranking} brandId={brandId} />
      </div>
      {opened && (
        <EmotionAnswerDetailDialog brandId={brandId} {...opened} onClose={() => setOpened(undefined)} />
      )}
    </>
  )
}
