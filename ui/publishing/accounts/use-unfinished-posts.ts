import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { desktopAPI } from '../../bridge'

const QUERY_KEY = ['unfinished-posts']

/** The posts that are running or may be online without a record. The main process keeps them. */
export function useUnfinishedPosts() {
  const client = useQueryClient()
  const { data = [] } = useQuery({
    queryKey: QUERY_KEY,
    queryFn: async () => (await desktopAPI.platformPublish.listUnfinished()).data ?? [],
  })
  useEffect(
    () => desktopAPI.platformPublish.onUnfinishedChanged(posts => client.setQueryData(QUERY_KEY, posts)),
    [client],
  )
  return data
}
