import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { desktopAPI } from '../../bridge'

const QUERY_KEY = ['unfinished-posts']

/** The document's posts that are running or may be online without a record. The main process keeps them. */
export function useUnfinishedPosts(brandId: string, docId: string | undefined) {
  const client = useQueryClient()
  const { data = [] } = useQuery({
    queryKey: QUERY_KEY,
    queryFn: async () => (await desktopAPI.platformPublish.listUnfinished()).data ?? [],
  })
  useEffect(
    () => desktopAPI.platformPublish.onUnfinishedChanged(posts => client.setQueryData(QUERY_KEY, posts)),
    [client],
  )
  const posts = data.filter(post => post.brandId === brandId && post.docId === docId)
  return {
    running: posts.filter(post => post.isRunning).map(post => post.platformCode),
    unconfirmed: posts.filter(post => !post.isRunning),
  }
}
