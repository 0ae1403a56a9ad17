import { useEffect, useRef } from 'react'
import { cn } from '../../kit/cn'
import { floatingStyles } from '../../kit/floating'
import type { Option } from './use-options'

/** The list above the composer. The focus stays in the editor, which passes the arrow keys on. */
export function OptionList({
  id,
  label,
  options,
  selectedIndex,
  onSelect,
}: {
  id: string
  label: string
  options: Option[]
  selectedIndex: number
  onSelect(index: number): void
}) {
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    list.current!.children[selectedIndex]?.scrollIntoView({ block: 'nearest' })
  }, [selectedIndex])

  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      className={cn(
        floatingStyles,
        'absolute inset-x-0 bottom-full z-10 mb-2 max-h-70 max-w-100 origin-bottom-left scroll-py-1 overflow-y-auto p-1',
      )}
      onMouseDown={event => event.preventDefault()}
    >
      {options.map((option, index) => (
        <button
          key={index}
          id={`${id}-${index}`}
          type="button"
          role="option"
          tabIndex={-1}
          aria-selected={index === selectedIndex}
          className="flex h-8 w-full items-center gap-2 rounded-chip px-2.5 text-left text-body-sm [text-autospace:no-autospace] aria-selected:bg-elevated [&>svg]:shrink-0"
          onMouseMove={() => onSelect(index)}
          onClick={option.choose}
        >
          {option.icon}
          <span className="truncate">{option.label}</span>
          <span className="flex-1 truncate text-right text-caption text-muted-foreground">
            {option.detail}
          </span>
        </button>
      ))}
      {options.length === 0 && <p className="px-2.5 py-1.5 text-body-sm text-muted-foreground">无匹配结果</p>}
    </div>
  )
}
