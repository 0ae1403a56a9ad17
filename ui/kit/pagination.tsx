import { ChevronLeft, ChevronRight, Ellipsis } from 'lucide-react'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { Button, type ButtonProps } from './button'
import { cn } from './cn'
import { fieldStyles } from './field'

/** Returns the page links to show: the first, the last and those around the current page, with markers for the gaps. */
export function generatePaginationItems(
  current: number,
  total: number,
  siblings = 1,
): (number | 'ellipsis')[] {
  const pages = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i)
  if (total <= 0) return []
  if (total <= 2 * siblings + 5) return pages(1, total)
  const left = Math.max(current - siblings, 1)
  const right = Math.min(current + siblings, total)
  const run = 3 + 2 * siblings
  if (left <= 2) return [...pages(1, run), 'ellipsis', total]
  if (right >= total - 1) return [1, 'ellipsis', ...pages(total - run + 1, total)]
  return [1, 'ellipsis', ...pages(left, right), 'ellipsis', total]
}

const PaginationBar = ({ className, ...props }: ComponentProps<'nav'>) => (
  <nav aria-label="分页" className={cn('flex items-center', className)} {...props} />
)

const PaginationList = ({ className, ...props }: ComponentProps<'ul'>) => (
  <ul className={cn('flex items-center', className)} {...props} />
)

const PaginationItem = (props: ComponentProps<'li'>) => <li {...props} />

const PaginationLink = ({
  isActive = false,
  size = 'icon-sm',
  className,
  ...props
}: ButtonProps & { isActive?: boolean }) => (
  <Button
    variant="ghost"
    size={size}
    aria-current={isActive ? 'page' : undefined}
    className={cn(
      'w-auto min-h-8 min-w-8 px-1.5 text-caption',
      isActive && 'pointer-events-none bg-surface font-semibold text-foreground dark:bg-elevated',
      className,
    )}
    {...props}
  />
)

const PaginationPrevious = (props: ComponentProps<typeof PaginationLink>) => (
  <PaginationLink aria-label="上一页" {...props}>
    <ChevronLeft />
  </PaginationLink>
)

const PaginationNext = (props: ComponentProps<typeof PaginationLink>) => (
  <PaginationLink aria-label="下一页" {...props}>
    <ChevronRight />
  </PaginationLink>
)

const PaginationEllipsis = ({ className, ...props }: ComponentProps<'span'>) => (
  <span
    className={cn('flex h-8 w-7 items-center justify-center text-muted-foreground', className)}
    {...props}
  >
    <Ellipsis aria-hidden className="size-3.5" />
    <span className="sr-only">更多页码</span>
  </span>
)

export function Pagination({
  current,
  total,
  pageSize,
  onChange,
  className,
  showTotal = true,
  showJumper = false,
  siblingCount = 1,
  disabled = false,
  size = 'icon-sm',
}: {
  /** The current page, starting at 1. */
  current: number
  /** Number of items on all pages. */
  total: number
  pageSize: number
  onChange: (page: number, pageSize: number) => void
  className?: string
  /**
   * Whether to show the total before the page links, or a function that renders it from the total and the shown
   * range.
   */
  showTotal?: boolean | ((total: number, range: [first: number, last: number]) => ReactNode)
  showJumper?: boolean
  siblingCount?: number
  disabled?: boolean
  size?: ButtonProps['size']
}) {
  if (total <= 0) return null
  const pageCount = Math.ceil(total / pageSize)
  const go = (page: number) => onChange(page, pageSize)
  return (
    <PaginationBar className={cn('justify-between gap-4', className)}>
      <span className="text-caption whitespace-nowrap text-muted-foreground">
        {typeof showTotal === 'function'
          ? showTotal(total, [(current - 1) * pageSize + 1, Math.min(current * pageSize, total)])
          : showTotal && `共 ${total} 条`}
      </span>
      <div className="flex items-center gap-4">
        <PaginationList>
          <PaginationItem>
            <PaginationPrevious
              size={size}
              disabled={disabled || current <= 1}
              onClick={() => go(current - 1)}
            />
          </PaginationItem>
          {generatePaginationItems(current, pageCount, siblingCount).map((item, index) => (
            <PaginationItem key={item === 'ellipsis' ? `after-${index}` : item}>
              {item === 'ellipsis' ? (
                <PaginationEllipsis />
              ) : (
                <PaginationLink
                  size={size}
                  isActive={item === current}
                  disabled={disabled}
                  onClick={() => item !== current && go(item)}
                >
                  {item}
                </PaginationLink>
              )}
            </PaginationItem>
          ))}
          <PaginationItem>
            <PaginationNext
              size={size}
              disabled={disabled || current >= pageCount}
              onClick={() => go(current + 1)}
            />
          </PaginationItem>
        </PaginationList>
        {showJumper && pageCount > 1 && (
          <Jumper current={current} pageCount={pageCount} disabled={disabled} onJump={go} />
        )}
      </div>
    </PaginationBar>
  )
}

function Jumper({
  current,
  pageCount,
  disabled,
  onJump,
}: {
  current: number
  pageCount: number
  disabled: boolean
  onJump: (page: number) => void
}) {
  const [typed, setTyped] = useState('')
  return (
    <form
      noValidate
      className="flex items-center gap-2 text-caption whitespace-nowrap text-muted-foreground"
      onSubmit={event => {
        event.preventDefault()
        const page = Number.parseInt(typed.trim(), 10)
        setTyped('')
        if (page >= 1 && page <= pageCount && page !== current) onJump(page)
      }}
    >
      前往
      <input
        type="number"
        step="any"
        min={1}
        max={pageCount}
        placeholder={String(current)}
        aria-label="前往"
        disabled={disabled}
        value={typed}
        onChange={event => setTyped(event.target.value)}
        className={cn(
          fieldStyles,
          'h-8 w-12 px-1 text-center text-caption [appearance:textfield] [&::-webkit-inner-spin-button]:appearance-none',
        )}
      />
      / {pageCount} 页
    </form>
  )
}
