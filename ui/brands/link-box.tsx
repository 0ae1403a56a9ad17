import { Link, X } from 'lucide-react'
import { type ClipboardEvent, type FocusEvent, type KeyboardEvent, useId, useRef, useState } from 'react'
import { useKeptEdits } from '../kept-edits'
import { cn } from '../kit/cn'
import { fieldStyles } from '../kit/field'
import { hasLeft } from '../kit/has-left'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { validateAndGetUrl } from './web-address'

const t = text('common')

const NO_LINKS = { links: [] as string[], typed: '' }

/** Holds the list of URLs and the one being typed, which are kept under the key. */
export function useLinks(key: string) {
  const { values, edit } = useKeptEdits(key, NO_LINKS)
  const { links, typed } = values
  const [error, setError] = useState<string>()
  const input = useRef<HTMLInputElement>(null)

  /** Adds the typed text as a link. */
  function commit() {
    if (!typed.trim()) return
    const { formattedUrl } = validateAndGetUrl(typed)
    if (!formattedUrl) return setError(t('brand.add.urlInvalid'))
    if (links.includes(formattedUrl)) return setError(t('brand.add.urlDuplicate'))
    edit({ links: [...links, formattedUrl] })
    type('')
    tracker.track('workspace_brand_link_add')
  }

  function type(next: string) {
    edit({ typed: next })
    setError(undefined)
  }

  /** Adds several links at once. Invalid ones stay in the input, after the text that was already there. */
  function add(pieces: string[]) {
    const valid = pieces.flatMap(piece => validateAndGetUrl(piece).formattedUrl ?? [])
    const rejected = pieces.filter(piece => !validateAndGetUrl(piece).isValid)
    edit({
      links: [...new Set([...links, ...valid])],
      typed: [typed, ...rejected].filter(Boolean).join(', '),
    })
    setError(rejected.length ? t('brand.add.urlInvalid') : undefined)
  }

  function remove(link: string) {
    edit({ links: links.filter(other => other !== link) })
    setError(undefined)
  }

  /**
   * Returns all links, including the one being typed. If that one is invalid, shows the error and returns undefined.
   */
  function complete(): string[] | undefined {
    if (!typed.trim()) return links
    const { formattedUrl } = validateAndGetUrl(typed)
    if (formattedUrl) return [...new Set([...links, formattedUrl])]
    setError(t('brand.add.urlInvalid'))
    input.current?.focus()
  }

  return { links, typed, error, input, commit, type, add, remove, complete }
}

/** An input field that shows its links as chips. */
export function LinkBox({
  links,
  typed,
  error,
  input,
  commit,
  type,
  add,
  remove,
}: ReturnType<typeof useLinks>) {
  const id = useId()

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (['Enter', ' ', ','].includes(event.key)) {
      event.preventDefault()
      commit()
      // A held key that clears the text must not go on with the links.
    } else if (event.key === 'Backspace' && !event.repeat && !typed && links.length) {
      remove(links[links.length - 1])
    }
  }

  function onPaste(event: ClipboardEvent) {
    const pieces = event.clipboardData
      .getData('text')
      .split(/[\s,，]+/)
      .filter(Boolean)
    if (pieces.length < 2) return
    event.preventDefault()
    add(pieces)
  }

  // Adding a chip or an error on blur could move the button away from under the pointer.
  const onBlur = (event: FocusEvent) => {
    if (hasLeft(event) && !event.relatedTarget?.closest('footer')) commit()
  }

  return (
    <div className="relative">
      <label htmlFor={id} className="mb-1 block text-body-sm font-semibold">
        {t('brand.add.links.label')}
      </label>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the input inside takes the keyboard */}
      <div
        aria-invalid={!!error}
        onMouseDown={event => {
          if (event.target !== event.currentTarget) return
          event.preventDefault()
          input.current?.focus()
        }}
        className={cn(
          fieldStyles,
          'flex min-h-10 cursor-text flex-wrap items-center gap-1.5 px-2 py-1.5',
          'focus-within:border-primary focus-within:ring-3 focus-within:ring-primary/18',
          error && 'focus-within:border-destructive focus-within:ring-destructive/18',
        )}
      >
        {links.map(link => (
          <Chip
            key={link}
            link={link}
            onRemove={() => {
              remove(link)
              input.current?.focus()
              tracker.track('workspace_brand_link_remove')
            }}
          />
        ))}
        <input
          ref={input}
          id={id}
          value={typed}
          onChange={event => type(event.target.value)}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          onBlur={onBlur}
          placeholder={links.length ? undefined : t('brand.add.links.placeholder')}
          aria-label={t('brand.add.links.inputAriaLabel')}
          aria-invalid={!!error}
          aria-describedby={error ? `${id}-error` : undefined}
          spellCheck={false}
          className="h-6 min-w-30 flex-1 bg-transparent px-1 outline-none placeholder:text-muted-foreground"
        />
      </div>
      {error && (
        // Positioned in the gap below the field, so that the layout does not shift.
        <p
          id={`${id}-error`}
          role="alert"
          className="absolute top-full left-0 mt-0.5 text-caption text-destructive"
        >
          {error}
        </p>
      )}
    </div>
  )
}

const Chip = ({ link, onRemove }: { link: string; onRemove: () => void }) => (
  <span
    title={link}
    className="flex h-6 max-w-full min-w-0 items-center gap-1 rounded-chip bg-elevated pl-2 text-body-sm"
  >
    <Link aria-hidden className="size-3 shrink-0 text-muted-foreground" />
    <span className="truncate">{link.replace(/^https?:\/\//i, '').replace(/\/$/, '')}</span>
    <button
      type="button"
      aria-label={t('brand.add.links.removeAriaLabel', { url: link })}
      onClick={onRemove}
      className="flex size-6 shrink-0 items-center justify-center rounded-chip text-muted-foreground transition-colors hover:text-foreground"
    >
      <X className="size-3" />
    </button>
  </span>
)
