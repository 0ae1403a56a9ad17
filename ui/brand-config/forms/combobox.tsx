import { Check, ChevronDown, X } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, useEffect, useId, useRef, useState } from 'react'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { Input } from '../../kit/field'
import { floatingItemStyles, floatingStyles } from '../../kit/floating'

const NONE = -1
const keepFocus = (event: MouseEvent) => event.preventDefault()

/** A text field that offers matching options. Any text is a valid value. */
export function Combobox({
  value,
  onChange,
  onSelect,
  options,
  placeholder,
  maxLength,
}: {
  value: string
  onChange(value: string): void
  /** Called after `onChange` when an option was picked. */
  onSelect(option: string): void
  options: string[]
  placeholder: string
  maxLength: number
}) {
  const listId = useId()
  const input = useRef<HTMLInputElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const [highlighted, setHighlighted] = useState(NONE)

  const query = value.trim().toLowerCase()
  const matches = options.filter(option => option.toLowerCase().includes(query))
  const isShown = isOpen && matches.length > 0
  const highlightedId = isShown && highlighted !== NONE ? `${listId}-${highlighted}` : undefined

  useEffect(() => {
    if (highlightedId) document.getElementById(highlightedId)?.scrollIntoView({ block: 'nearest' })
  }, [highlightedId])

  function setList(open: boolean, highlight = NONE) {
    setIsOpen(open)
    setHighlighted(highlight)
  }

  function type(text: string) {
    onChange(text)
    setList(true)
  }

  function pick(option: string) {
    onChange(option)
    onSelect(option)
    setList(false)
  }

  function onKeyDown(event: KeyboardEvent) {
    const { key } = event
    if (event.nativeEvent.isComposing) return
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      if (!isShown) setList(matches.length > 0, 0)
      else if (key === 'ArrowDown') setHighlighted((highlighted + 1) % matches.length)
      else setHighlighted((highlighted > 0 ? highlighted : matches.length) - 1)
    } else if (isShown && key === 'Enter' && matches[highlighted]) pick(matches[highlighted])
    else if (isShown && (key === 'Enter' || key === 'Escape')) setList(false)
    else return
    event.preventDefault()
  }

  const buttonProps = { variant: 'ghost', size: 'icon-xs', tabIndex: -1, onMouseDown: keepFocus } as const
  return (
    <div className="relative">
      <Input
        ref={input}
        role="combobox"
        aria-autocomplete="list"
        aria-expanded={isShown}
        aria-controls={listId}
        aria-activedescendant={highlightedId}
        autoComplete="off"
        className="pr-15"
        placeholder={placeholder}
        maxLength={maxLength}
        value={value}
        onChange={event => type(event.target.value)}
        onFocus={() => setList(true)}
        onClick={() => setIsOpen(true)}
        onBlur={() => setList(false)}
        onKeyDown={onKeyDown}
      />
      <div className="absolute top-1.5 right-1.5 flex">
        {value && (
          <Button
            {...buttonProps}
            aria-label="清除"
            onClick={() => {
              input.current?.focus()
              type('')
            }}
          >
            <X className="size-3.5" />
          </Button>
        )}
        <Button
          {...buttonProps}
          aria-label={isShown ? '收起选项' : '展开选项'}
          onClick={() => {
            input.current?.focus()
            setList(!isOpen)
          }}
        >
          <ChevronDown className={cn('size-3.5 transition-transform', isShown && 'rotate-180')} />
        </Button>
      </div>
      {isShown && (
        <div
          id={listId}
          role="listbox"
          tabIndex={-1}
          onMouseDown={keepFocus}
          className={cn(floatingStyles, 'absolute inset-x-0 top-full mt-1 max-h-40 overflow-y-auto p-1')}
        >
          {matches.map((option, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the text field keeps the focus and handles the keys
            <div
              key={option}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={option === value}
              data-highlighted={index === highlighted || undefined}
              className={cn(floatingItemStyles, 'justify-between')}
              onMouseMove={() => setHighlighted(index)}
              onClick={() => pick(option)}
            >
              {option}
              {option === value && <Check className="text-primary!" />}
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
