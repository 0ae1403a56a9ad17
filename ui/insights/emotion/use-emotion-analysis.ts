import { useQuery } from '@tanstack/react-query'
import { tracker } from '../../usage/tracker'
import { emotionApi } from '../insights-api'
import type { InsightFilter } from '../use-insight-filter'
import { leaveMissingPage, useFilteredSection, usePage, useSection, useStatePerFilter } from '../use-section'
import { type Emotion, type KeywordEmotion, POSITIVE } from './emotions'

export const ANSWERS_PAGE_SIZE = 5
const ALL_REFERENCES = { pageNo: 1, pageSize: 10_000 }

export function useEmotionAnalysis(filter: InsightFilter) {
  const [keywordEmotion, setKeywordEmotion] = useStatePerFilter<KeywordEmotion>(filter, POSITIVE)
  const [answerEmotion, setAnswerEmotion] = useStatePerFilter<Emotion>(filter, POSITIVE)
  const [page, showPage] = usePage(filter)

  function showAnswers(emotion: Emotion) {
    setAnswerEmotion(emotion)
    showPage(1)
  }

  const answers = useSection({
    queryKey: ['emotion-answers', filter.brandId, filter, answerEmotion, page],
    queryFn: async () => {
      const request = { emotionCategory: answerEmotion, pageNo: page.pageNo, pageSize: ANSWERS_PAGE_SIZE }
      // Rows stay on screen while another category loads, so they carry their own.
      return { ...(await emotionApi.answers({ ...filter, ...request })), emotion: answerEmotion }
    },
  })
  const { page_no, total_item_count = 0 } = answers.data?.page_info ?? {}
  if (page_no === page.pageNo) leaveMissingPage(page.pageNo, total_item_count, ANSWERS_PAGE_SIZE, showPage)

  return {
    overview: useFilteredSection('emotion-overview', filter, emotionApi.overview),
    trend: useFilteredSection('emotion-trend', filter, emotionApi.exponentialTrend),
    keywords: useFilteredSection('emotion-keywords', filter, emotionApi.keywordCloud),
    platforms: useFilteredSection('emotion-platforms', filter, emotionApi.platformCompare),
    ranking: useFilteredSection('emotion-ranking', filter, emotionApi.competitorRank),
    answers,
    keywordEmotion,
    answerEmotion,
    showPage,
    showAnswers,
    /** The answer list follows the keywords, but not the other way round. */
    showKeywords(emotion: KeywordEmotion) {
      if (emotion === keywordEmotion) return
      setKeywordEmotion(emotion)
      showAnswers(emotion)
    },
  }
}

/** Loads one answer and, side by side with it, all its references. */
export function useEmotionDetail(brandId: string, id: string) {
  const answer = useQuery({
    queryKey: ['emotion-answer', brandId, id],
    queryFn: async () => {
      const detail = await emotionApi.answerDetail({ id })
      tracker.track('workspace_emotion_analysis_view_detail', {
        brand_id: brandId,
        result_id: id,
        question: detail.question,
        platform: detail.platform,
        quote_articles_count: detail.quote_articles,
      })
      return detail
    },
  })
  const references = useQuery({
    queryKey: ['emotion-references', brandId, id],
    queryFn: () => emotionApi.relatedArticles({ id, ...ALL_REFERENCES }),
  })
  return {
    answer: answer.data,
    loading: answer.isPending,
    retry: answer.isError ? () => Promise.all([answer.refetch(), references.refetch()]) : undefined,
    references: references.data,
    referencesLoading: references.isPending,
  }
}
