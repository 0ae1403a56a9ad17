/*
 * Provides the forms for adding the link of a published article and for correcting a recorded one.
 * Both run the typed text through `validateAndGetUrl`, hand the formatted address to the caller's
 * async callback and close only when it returns true. On failure they stay open with the text and
 * an error. The add form's text belongs to the caller, while the edit form keeps its own.
 */
import { X } from 'lucide-react'
import { type FocusEvent, type MouseEvent, useState } from 'react'
import type { PublishRecord } from '../../../common/publish-records'
import { validateAndGetUrl } from '../../brands/web-address'
import { afterPress } from '../../kit/after-press'
import { Button } from '../../kit/button'
import { Field, Input } from '../../kit/field'
import { hasLeft } from '../../kit/has-left'
import { IconButton } from '../../kit/icon-button'
import { Spinner } from '../../kit/spinner'
import { text } from '../../texts'

const t = text('workspace')

const ADD_FAILED = '添加发布链接失败，请检查链接格式是否正确'

/** For controls that cancel the add form. Leaving its field adds the link, so they must not count as leaving. */
export const cancelControlProps = {
  'data-cancels-add': true,
  // Preventing the default of the mouse press keeps the focus in the field, so no blur comes
  // before the click. The attribute covers the focus moving to the control in other ways.
  onMouseDown: (event: MouseEvent) => event.preventDefault(),
}

/** Adds a link on Enter and when the focus leaves the field. `onAdd` returns whether it succeeded. */
export function AddLinkForm({
  typed,
  onType: setTyped,
  onAdd,
  onClose,
}: {
  typed: string
  onType(text: string): void
  onAdd(url: string): Promise<boolean>
  onClose(): void
}) {
  const [busy, setBusy] = useState(false)
  const [failed, setFailed] = useState(false)

  async function add() {
    // Enter and a following blur can both get here for the same link; `busy` stops the second from
    // adding it twice.
    if (busy || !typed.trim()) return
    const { formattedUrl } = validateAndGetUrl(typed)
    setFailed(!formattedUrl)
    if (!formattedUrl) return
    // The field shows the address that is really sent, and keeps it for another try if adding
    // fails.
    setTyped(formattedUrl)
    setBusy(true)
    const isAdded = await onAdd(formattedUrl)
    setBusy(false)
    if (isAdded) onClose()
    else setFailed(true)
  }

  function onBlur(event: FocusEvent) {
    if (!hasLeft(event) || event.relatedTarget?.hasAttribute('data-cancels-add')) return
    if (typed.trim()) void add()
    else afterPress(onClose)
  }

  return (
    <div className="px-5 pb-3">
      <div className="relative">
        <Input
          autoFocus
          aria-label="文章链接"
          aria-invalid={failed || undefined}
          placeholder={t('pi.publishTracking.urlPlaceholder')}
          className="pr-10 read-only:bg-surface read-only:text-muted-foreground"
          readOnly={busy}
          value={typed}
          onChange={event => setTyped(event.target.value)}
          onBlur={onBlur}
          onKeyDown={event => {
            // During input-method composition, Enter accepts a candidate and Escape dismisses it,
            // so neither may submit or close the form.
            if (event.nativeEvent.isComposing) return
            if (event.key === 'Enter') void add()
            if (event.key === 'Escape') onClose()
          }}
        />
        <IconButton
          label={t('common:close')}
          size="icon-xs"
          className="absolute top-1.5 right-1.5"
          onClick={onClose}
          {...cancelControlProps}
        >
          <X />
        </IconButton>
      </div>
      {failed ? (
        <p role="alert" className="mt-1 text-caption text-destructive">
          {ADD_FAILED}
        </p>
      ) : (
        <p role="status" className="mt-1 flex items-center gap-1.5 text-caption text-muted-foreground">
          {busy && <Spinner className="size-3" />}
          {busy ? t('pi.publishTracking.fetchingTitle') : '粘贴已发布文章的链接，按 Enter 添加'}
        </p>
      )}
    </div>
  )
}

/** Corrects a record's address. `onSave` gets undefined for an unchanged address and returns whether it succeeded. */
export function EditLinkPanel({
  record,
  onSave,
  onClose,
}: {
  record: PublishRecord
  onSave(url: string | undefined): Promise<boolean>
  onClose(): void
}) {
  const [typed, setTyped] = useState(record.publish_url ?? '')
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const { formattedUrl } = validateAndGetUrl(typed)

  async function save() {
    // A record whose address is null always counts as changed, because `typed` is a string. The
    // empty field then has to pass the format check below.
    const isChanged = typed.trim() !== record.publish_url
    // An unchanged address skips the format check, so an old record can be saved even if its
    // address would not pass today.
    if (isChanged && !formattedUrl) return setError('保存发布链接失败，请检查链接格式是否正确')
    setError('')
    setBusy(true)
    // For an unchanged address the callback still runs, with undefined, and its result decides
    // whether the panel closes.
    const isSaved = await onSave(isChanged ? formattedUrl : undefined)
    setBusy(false)
    if (isSaved) onClose()
    else setError('保存发布链接失败，请稍后重试')
  }

  return (
    <form
      noValidate
      className="relative mt-2 flex items-start gap-2 pr-2"
      onSubmit={event => {
        event.preventDefault()
        void save()
      }}
    >
      <Field label={t('pi.publishTracking.editUrl')} error={error} className="min-w-0 grow">
        <Input
          autoFocus
          placeholder={t('pi.publishTracking.urlPlaceholder')}
          value={typed}
          onChange={event => setTyped(event.target.value)}
          onBlur={() => setTyped(formattedUrl ?? typed)}
        />
      </Field>
      <Button variant="outline" className="mt-6" onClick={onClose}>
        {t('pi.publishTracking.cancel')}
      </Button>
      <Button type="submit" className="mt-6" busy={busy}>
        {t(busy ? 'pi.publishTracking.saving' : 'pi.publishTracking.save')}
      </Button>
    </form>
  )
}
