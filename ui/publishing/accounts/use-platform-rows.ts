import { useQueries, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { computeDocId } from '../../../common/doc-id'
import type { PublishPlatformMeta } from '../../../common/platform-publish'
import { desktopAPI } from '../../bridge'
import type { PublishKnowledgeFile } from '../prepare-article'
import { articlePublishesApi } from '../records/article-publishes-api'

export interface PublishPlatformRow {
  meta: PublishPlatformMeta
  authStatus: 'loading' | 'loggedIn' | 'notLoggedIn' | 'error'
  authUsername?: string
  publishCount: number
}

export type LoginState = Pick<PublishPlatformRow, 'authStatus' | 'authUsername'>

export const loginKey = (code: string) => ['platform-login', code]

/** Asks the platform whether the user's cookies hold a login. An error reply gives the status "error". */
export async function checkLogin(platformCode: string): Promise<LoginState> {
  const { data } = await desktopAPI.platformPublish.checkAuth({ platformCode })
  if (!data) return { authStatus: 'error' }
  return { authStatus: data.loggedIn ? 'loggedIn' : 'notLoggedIn', authUsername: data.username }
}

async function listSupportedPlatforms() {
  const { data = [], error } = await desktopAPI.platformPublish.listPlatforms()
  if (error) console.error('[PublishDialog] Failed to list the platforms:', error.message)
  return data.filter(({ supported }) => supported)
}

/** The supported platforms, each with its login state and the number of the document's records there. */
export function usePlatformRows({ brandId, filePath }: PublishKnowledgeFile) {
  const queryClient = useQueryClient()
  const countKey = (code: string) => ['platform-publish-count', brandId, filePath, code]

  const docId = computeDocId(filePath)
  const { data: platforms = [], isPending: isLoading } = useQuery({
    queryKey: ['publish-platforms'],
    queryFn: listSupportedPlatforms,
  })
  const logins = useQueries({
    queries: platforms.map(({ code }) => ({ queryKey: loginKey(code), queryFn: () => checkLogin(code) })),
  })
  const counts = useQueries({
    queries: platforms.map(({ code }) => ({
      queryKey: countKey(code),
      queryFn: () => articlePublishesApi.countByPublisherAndDoc({ brandId, publisher: code, docId }),
    })),
  })
  useQuery({
    queryKey: ['platform-publish-review-check', brandId],
    queryFn: () => articlePublishesApi.checkPendingReview({ brandId }),
    enabled: platforms.length > 0 && [...logins, ...counts].every(({ isPending }) => !isPending),
    staleTime: Infinity,
  })

  // The record may also come from a post that an earlier dialog or the agent has started.
  useEffect(
    () =>
      desktopAPI.articlePublishes.onChanged(change => {
        if (change.brandId !== brandId) return
        void queryClient.invalidateQueries({ queryKey: ['platform-publish-count', brandId, filePath] })
      }),
    [queryClient, brandId, filePath],
  )

  const rows = platforms.map(
    (meta, index): PublishPlatformRow => ({
      meta,
      ...(logins[index].data ?? { authStatus: logins[index].isError ? 'error' : 'loading' }),
      publishCount: counts[index].data ?? 0,
    }),
  )
  const recount = (code: string) => void queryClient.invalidateQueries({ queryKey: countKey(code) })
  return { rows, isLoading, docId, recount }
}
