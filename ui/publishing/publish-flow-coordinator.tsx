import { lazy, Suspense, useEffect } from 'react'
import type { PublishFlowProps } from './use-publish-flow'

export type { PublishKnowledgeFile } from './prepare-article'

const PublishFlow = lazy(async () => ({ default: (await import('./publish-flow')).PublishFlow }))

/** The entry to publishing a Markdown document. All of its state is discarded when it closes. */
export function PublishFlowCoordinator({ open, ...props }: PublishFlowProps & { open: boolean }) {
  const { onOpenChange } = props
  useEffect(() => {
    const close = () => onOpenChange(false)
    window.addEventListener('close-publish-flow', close)
    return () => window.removeEventListener('close-publish-flow', close)
  }, [onOpenChange])

  if (!open) return null
  return (
    <Suspense>
      <PublishFlow {...props} />
    </Suspense>
  )
}
