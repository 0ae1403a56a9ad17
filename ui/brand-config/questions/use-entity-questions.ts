/*
 * Keeps a brand's questions in one query and sends changes to the server one question at a time.
 * Saving and deleting both go through `write`, which shows the outcome and has the query fetch
 * again instead of patching the cache. Each load also reports its result, counts and duration as a
 * usage event.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { toast } from 'sonner'
import { errorMessage } from '../../../common/error-message'
import type { Question } from '../../../common/schemas/questions'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { questionsApi } from '../brand-config-api'
import { buildSyncItem, type QuestionTarget, type QuestionValues } from './sync-items'

const t = text('workspace')
/**
 * One shared array, so that an empty result is the same reference on every render.
 */
const NONE: Question[] = []

async function loadQuestions(brandId: string) {
  const start = Date.now()
  // The total starts from the brand's own count: 2 brand questions and products with 3 and 4 make
  // 9.
  const report = (status: string, brandCount: number, productCounts: number[], error_message?: string) =>
    tracker.track('workspace_qm_data_fetch_result', {
      brand_id: brandId,
      status,
      brand_question_count: brandCount,
      product_count: productCounts.length,
      total_question_count: productCounts.reduce((sum, count) => sum + count, brandCount),
      duration_ms: Date.now() - start,
      error_message,
    })
  try {
    const matrix = await questionsApi.list(brandId)
    report(
      'success',
      matrix.brandQuestions.length,
      matrix.productQuestions.map(group => group.questions.length),
    )
    return matrix
  } catch (error) {
    // Rethrown after the report, because the query would otherwise take the load for a success.
    report('failure', 0, [], errorMessage(error))
    throw error
  }
}

/** Loads a brand's questions. Saving and deleting show their outcome and reject on failure. */
export function useEntityQuestions(brandId: string) {
  const client = useQueryClient()
  const queryKey = ['questions', brandId]
  const { data } = useQuery({ queryKey, queryFn: () => loadQuestions(brandId) })

  async function write(request: () => Promise<unknown>) {
    try {
      await request()
    } catch (error) {
      // Filtering drops an empty message, so that the toast does not end in a bare colon.
      toast.error([t('qm.submitFailed'), errorMessage(error)].filter(Boolean).join(': '))
      throw error
    }
    // Awaited, so that the refetch is over before the caller goes on, for example to close an
    // editor.
    await client.invalidateQueries({ queryKey })
    toast.success(t('qm.submitSuccess'))
  }

  return {
    isLoaded: !!data,
    /** Returns the questions of a product, or without one those about the brand as a whole. */
    questionsOf: (productId?: string) =>
      (productId
        ? data?.productQuestions.find(group => group.productId === productId)?.questions
        : data?.brandQuestions) ?? NONE,
    // Reads the list from the server first, so that the edit is merged into the current record and
    // not a cached one. As this happens inside `write`, a failed read shows the same error as a
    // failed sync.
    saveQuestion: (target: QuestionTarget, values: QuestionValues) =>
      write(async () =>
        questionsApi.sync(brandId, [buildSyncItem(await questionsApi.list(brandId), target, values)]),
      ),
    deleteQuestion: (questionId: string) => write(() => questionsApi.remove(brandId, questionId)),
  }
}
