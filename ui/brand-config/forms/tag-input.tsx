import { X } from 'lucide-react'
import { type ClipboardEvent, type KeyboardEvent, useRef, useState } from 'react'
import { useKeptText } from '../../kept-edits'
import { Badge } from '../../kit/badge'
import { cn } from '../../kit/cn'
import { fieldStyles, useField } from '../../kit/field'
import { hasLeft } from '../../kit/has-left'
import { text } from '../../texts'

const t = text('workspace')

/** A space separates tags only next to Chinese text, because names such as "Galaxy S24" and "A.O. Smith" contain one. */
const SPLIT_PATTERN = /[,，\t\r\n]|(?<![!-ɏ\s])\s+|\s+(?![!-ɏ\s])/
const ADDING_KEYS = ['Enter', ',', '，']

/** Edits a list of short texts. Its label and error come from the surrounding `Field`. */
export function TagInput({
  values,
  onChange,
  placeholder,
  maxLength,
  typedKey,
}: {
  values: string[]
  onChange(values: string[]): void
  placeholder: string
  maxLength: number
  /** Where the text that is no tag yet is kept. */
  typedKey: string
}) {
  const { required, ...field } = useField()
  const [draft, setDraft] = useKeptText(typedKey)
  // The dialog gives the focus back to a text that was kept, so that leaving the field still adds it.
  const [isRestored] = useState(!!draft)
  const input = useRef<HTMLInputElement>(null)
  // Stored lists may hold a text twice.
  const tags = [...new Set(values)]

  function add(entered: string) {
    const pieces = entered.split(SPLIT_PATTERN).flatMap(piece => piece.trim() || [])
    if (pieces.length === 0) return
    const extended = [...new Set([...tags, ...pieces])]
    if (extended.length > tags.length) onChange(extended)
    setDraft('')
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (ADDING_KEYS.includes(event.key)) {
      event.preventDefault()
      add(draft)
      // A held key that clears the text must not go on with the tags.
    } else if (event.key === 'Backspace' && !event.repeat && !draft && tags.length > 0) {
      event.preventDefault()
      onChange(tags.slice(0, -1))
    }
  }

  function onPaste(event: ClipboardEvent) {
    const pasted = event.clipboardData.getData('text')
    if (!SPLIT_PATTERN.test(pasted.trim())) return
    event.preventDefault()
    add(pasted)
  }

  return (
    <div
      className={cn(
        fieldStyles,
        'flex min-h-9 flex-wrap items-center gap-1 px-1.5 py-1 has-[input:focus]:ring-3',
        field['aria-invalid']
          ? 'border-destructive ring-destructive/18'
          : 'ring-primary/18 has-[input:focus]:border-primary',
      )}
    >
      {tags.map(tag => (
        <Badge key={tag} className="h-6 pr-1">
          <span title={tag} className="max-w-40 truncate">
            {tag}
          </span>
          <button
            type="button"
            aria-label={t('bc.removeTag', { tag })}
            className="rounded-[4px] p-0.5 text-muted-foreground hover:text-foreground"
            onMouseDown={event => event.preventDefault()}
            onClick={() => {
              onChange(tags.filter(other => other !== tag))
              input.current?.focus()
            }}
          >
            <X />
          </button>
        </Badge>
      ))}
      <input
        ref={input}
        {...field}
        data-autofocus={isRestored || undefined}
        aria-required={required}
        className="h-6 w-20 grow bg-transparent px-1.5 outline-none placeholder:text-muted-foreground focus-visible:outline-none"
        placeholder={tags.length === 0 ? placeholder : undefined}
        maxLength={maxLength}
        value={draft}
        onChange={event => setDraft(event.target.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onBlur={event => hasLeft(event) && add(draft)}
      />
    </div>
  )
}
