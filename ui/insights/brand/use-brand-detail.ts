import { useInfiniteQuery, useQuery } from '@tanstack/react-query'
import { brandIndexApi } from '../insights-api'

const ARTICLE_PAGE_SIZE = 10

export const answerKey = (brandId: string, resultId: string) => ['mention-answer', brandId, resultId]
export const sourcesKey = (brandId: string, resultId: string) => ['mention-sources', brandId, resultId]

/** Loads one answer and then, page by page, the sources that it cites. */
export function useBrandDetail(brandId: string, resultId: string) {
  const {
    data: answer,
    isPending: loading,
    isError,
    refetch,
  } = useQuery({
    queryKey: answerKey(brandId, resultId),
    queryFn: () => brandIndexApi.answerDetail({ resultId }),
  })
  const { data, isFetching, hasNextPage, fetchNextPage } = useInfiniteQuery({
    queryKey: sourcesKey(brandId, resultId),
    queryFn: ({ pageParam }) =>
      brandIndexApi.relatedArticles({ resultId, pageNo: pageParam, pageSize: ARTICLE_PAGE_SIZE }),
    initialPageParam: 1,
    getNextPageParam: ({ page_info }, pages) =>
      pages.length * ARTICLE_PAGE_SIZE < page_info.total_item_count ? pages.length + 1 : undefined,
    enabled: !!answer,
  })
  return {
    answer,
    loading,
    retry: isError ? refetch : undefined,
    sources: {
      articles: data?.pages.flatMap(page => page.items) ?? [],
      total: data?.pages.at(-1)?.page_info.total_item_count ?? 0,
      loading: isFetching,
      hasMore: hasNextPage,
      loadMore() {
        if (hasNextPage) void fetchNextPage({ cancelRefetch: false })
      },
    },
  }
}
