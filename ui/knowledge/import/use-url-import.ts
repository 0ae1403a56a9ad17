import { useEffect, useRef, useState } from 'react'
import { errorMessage } from '../../../common/error-message'
import type { KnowledgePath } from '../../../common/knowledge-path'
import { validateAndGetUrl } from '../../brands/web-address'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { knowledgeApi } from '../knowledge-api'

const t = text('workspace')

export type UrlImport = ReturnType<typeof useUrlImport>

/** Imports one web page. A running import is cancelled when the dialog closes or goes away. */
export function useUrlImport({
  brandId,
  targetDirPath,
  open,
  onImported,
}: {
  brandId: string
  targetDirPath: KnowledgePath
  open: boolean
  onImported(item: { id: KnowledgePath }): void
}) {
  const [url, setUrl] = useState('')
  const [state, setState] = useState<'idle' | 'uploading' | 'success'>('idle')
  const [error, setError] = useState<string>()
  const pendingId = useRef<string>(undefined)

  useEffect(() => {
    if (!open) return
    return () => {
      const requestId = pendingId.current
      pendingId.current = undefined
      if (requestId)
        knowledgeApi
          .cancelImportUrl({ requestId })
          .catch(error => console.warn('[ImportDialog] Failed to cancel the page import:', error))
    }
  }, [open])

  async function start() {
    const { formattedUrl } = validateAndGetUrl(url)
    if (!formattedUrl) return setError(t('knowledge.import.urlInvalid'))
    setUrl(formattedUrl)
    setState('uploading')
    setError(undefined)

    const requestId = (pendingId.current = crypto.randomUUID())
    const [outcome] = await Promise.allSettled([
      knowledgeApi.importUrl({ brandId, url: formattedUrl, targetDirPath, requestId }),
    ])
    if (pendingId.current !== requestId) return
    pendingId.current = undefined

    const track = (result: object) =>
      tracker.track('workspace_knowledge_import_url', { brand_id: brandId, url: formattedUrl, ...result })
    if (outcome.status === 'fulfilled') {
      setState('success')
      track({ status: 'success' })
      onImported(outcome.value)
    } else {
      setState('idle')
      setError(errorMessage(outcome.reason))
      track({ status: 'failure', error_message: errorMessage(outcome.reason) })
    }
  }

  function edit(typed: string) {
    setUrl(typed)
    setError(undefined)
  }

  return { url, state, error, edit, start }
}
