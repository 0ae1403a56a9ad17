import { type Query, useQuery, useQueryClient } from '@tanstack/react-query'
import { CircleCheck } from 'lucide-react'
import { useEffect, useState } from 'react'
import { desktopAPI } from '../bridge'
import { Button } from '../kit/button'
import { Spinner } from '../kit/spinner'
import { text } from '../texts'

const t = text('workspace')

const QUEUE_KEY = ['analysis-queue']

/** Returns how many of the brand's answers await their analysis. A failure counts as none and shows no toast. */
function useWaitingAnswers(brandId: string) {
  const client = useQueryClient()
  const { data } = useQuery({
    queryKey: QUEUE_KEY,
    queryFn: async () => (await desktopAPI.analysis.getQueue()).data ?? {},
  })
  useEffect(
    () => desktopAPI.analysis.onQueueChecked(queue => client.setQueryData(QUEUE_KEY, queue)),
    [client],
  )
  // The queue is checked only twice a minute, but it grows with every answer of a running search.
  useEffect(
    () => desktopAPI.search.onProgressChanged(() => void client.invalidateQueries({ queryKey: QUEUE_KEY })),
    [client],
  )
  return data?.[brandId] ?? 0
}

/** The key of a dashboard's section holds the filter in third place. */
const isSection = ({ queryKey: [, , filter] }: Query) => filter instanceof Object && 'startTime' in filter

/**
 * Explains why new answers are not in the figures yet. It offers a reload instead of starting one, because a long
 * queue would otherwise redraw the dashboard under the reader every minute.
 */
export function AnalysisNotice({ brandId }: { brandId: string }) {
  const client = useQueryClient()
  const waiting = useWaitingAnswers(brandId)
  const [seen, setSeen] = useState({ waiting, isOutdated: false })
  if (seen.waiting !== waiting) setSeen({ waiting, isOutdated: seen.isOutdated || waiting < seen.waiting })

  function reload() {
    setSeen({ waiting, isOutdated: false })
    void client.invalidateQueries({ predicate: isSection })
  }

  if (!waiting && !seen.isOutdated) return null
  return (
    <div
      role="status"
      className="flex min-h-10 items-center gap-2 rounded-control bg-info-soft px-3 text-body-sm text-info"
    >
      {waiting ? (
        <Spinner className="size-4 shrink-0" />
      ) : (
        <CircleCheck aria-hidden className="size-4 shrink-0" />
      )}
      <span className="flex-1 py-1">
        {waiting ? t('bi.queue.waiting', { count: waiting }) : t('bi.queue.ended')}
      </span>
      {seen.isOutdated && (
        <Button variant="link" size="sm" onClick={reload}>
          {t('bi.queue.reload')}
        </Button>
      )}
    </div>
  )
}
