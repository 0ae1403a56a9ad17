import { CircleCheck, Globe, Link } from 'lucide-react'
import { type RefObject, useId } from 'react'
import { Button } from '../../kit/button'
import { Input } from '../../kit/field'
import { text } from '../../texts'
import type { UrlImport } from './use-url-import'

const t = text('workspace')

export function UrlTab({
  page: { url, state, error, edit, start },
  ref,
}: {
  page: UrlImport
  ref: RefObject<HTMLInputElement | null>
}) {
  const errorId = useId()
  return (
    <>
      <div className="relative flex items-center gap-2">
        <Globe aria-hidden className="pointer-events-none absolute left-3 size-4 text-muted-foreground" />
        <Input
          ref={ref}
          aria-label={t('knowledge.import.urlPlaceholder')}
          aria-invalid={!!error}
          aria-describedby={error && errorId}
          placeholder={t('knowledge.import.urlPlaceholder')}
          spellCheck={false}
          className="pl-9"
          value={url}
          disabled={state === 'uploading'}
          onChange={event => edit(event.target.value)}
          onKeyDown={event => event.key === 'Enter' && !event.nativeEvent.isComposing && start()}
        />
        <Button busy={state === 'uploading'} disabled={!url.trim()} onClick={start}>
          <Link />
          {t('knowledge.import.urlTab')}
        </Button>
      </div>
      {error && (
        <p id={errorId} role="alert" className="mt-1 text-caption text-destructive">
          {error}
        </p>
      )}
      {state === 'success' && (
        <p role="status" className="mt-4 flex items-center gap-2 text-success">
          <CircleCheck className="size-4" />
          {t('knowledge.import.success')}
        </p>
      )}
    </>
  )
}
