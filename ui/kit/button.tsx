import { cva, type VariantProps } from 'class-variance-authority'
import * as Slot from 'radix-ui/slot'
import type { ComponentProps, ElementType, ReactElement } from 'react'
import { cn } from './cn'
import { Spinner } from './spinner'
import { withContent } from './with-content'

const styles = cva(
  [
    'inline-flex shrink-0 items-center justify-center border border-transparent font-medium whitespace-nowrap select-none',
    'transition duration-200 [&:not([aria-haspopup])]:active:scale-98',
    'disabled:pointer-events-none disabled:opacity-40 aria-disabled:pointer-events-none aria-disabled:opacity-40',
    '[&_svg]:pointer-events-none [&_svg]:shrink-0',
  ],
  {
    variants: {
      variant: {
        default:
          'bg-primary text-primary-foreground shadow-button hover:bg-primary-hover hover:shadow-glow active:bg-primary-active active:shadow-none',
        outline: 'border-border text-foreground hover:bg-surface',
        secondary:
          'border-foreground/6 bg-elevated text-foreground hover:bg-[color-mix(in_srgb,var(--color-foreground)_8%,var(--color-elevated))]',
        ghost: 'text-muted-foreground hover:bg-surface hover:text-foreground',
        destructive: 'border-destructive/20 bg-destructive/10 text-destructive hover:bg-destructive/20',
        link: 'text-primary underline-offset-4 hover:underline',
      },
      size: {
        default:
          "h-9 gap-1.5 rounded-control px-3.5 with-icon:px-2.5 text-body [&_svg:not([class*='size-'])]:size-4",
        xs: "h-6 gap-1 rounded-chip px-2 text-caption [&_svg:not([class*='size-'])]:size-3",
        sm: "h-8 gap-1.5 rounded-control px-3 text-caption [&_svg:not([class*='size-'])]:size-3.5",
        lg: "h-10 gap-1.5 rounded-control px-4.5 with-icon:px-3.5 text-body [&_svg:not([class*='size-'])]:size-4",
        icon: "size-9 rounded-control [&_svg:not([class*='size-'])]:size-4",
        'icon-xs': "size-6 rounded-chip [&_svg:not([class*='size-'])]:size-3",
        'icon-sm': "size-8 rounded-control [&_svg:not([class*='size-'])]:size-3.5",
        'icon-md': "size-11 rounded-card [&_svg:not([class*='size-'])]:size-5",
        'icon-lg': "size-10 rounded-control [&_svg:not([class*='size-'])]:size-4",
      },
    },
    compoundVariants: [{ variant: 'link', className: 'px-1 with-icon:px-1' }],
    defaultVariants: { variant: 'default', size: 'default' },
  },
)

type ButtonVariants = VariantProps<typeof styles>

/** Returns the classes of a button. Links that look like buttons use them too. */
export const buttonVariants = ({ className, ...variants }: ButtonVariants & { className?: string } = {}) =>
  cn(styles(variants), className)

export interface ButtonProps extends ComponentProps<'button'>, ButtonVariants {
  /** An element to render instead of the button, such as a link. */
  render?: ReactElement
  /** While the action is running, a spinner replaces the icon and the button cannot be pressed. */
  busy?: boolean
}

export function Button({
  variant,
  size,
  className,
  render,
  busy = false,
  disabled = false,
  children,
  ...props
}: ButtonProps) {
  const Element: ElementType = render ? Slot.Root : 'button'
  const content = busy ? (
    <>
      <Spinner />
      {children}
    </>
  ) : (
    children
  )
  return (
    <Element
      data-slot="button"
      type={render ? undefined : 'button'}
      className={cn(buttonVariants({ variant, size }), busy && '[&>svg]:hidden', className)}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      {...props}
    >
      {render ? withContent(render, content) : content}
    </Element>
  )
}
