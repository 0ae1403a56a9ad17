import { cva, type VariantProps } from 'class-variance-authority'
import type { ComponentProps } from 'react'
import { cn } from './cn'

const styles = cva(
  'inline-flex h-5 shrink-0 items-center gap-1 rounded-chip px-1.75 text-caption whitespace-nowrap [&_svg]:size-3',
  {
    variants: {
      tone: {
        neutral: 'bg-elevated text-secondary-foreground',
        warning: 'bg-warning-soft text-warning',
        info: 'bg-info-soft text-info',
        success: 'bg-success-soft text-success',
        destructive: 'bg-destructive-soft text-destructive',
        primary: 'bg-primary-soft text-primary',
      },
    },
    defaultVariants: { tone: 'neutral' },
  },
)

export type Tone = NonNullable<VariantProps<typeof styles>['tone']>

export const Badge = ({ tone, className, ...props }: ComponentProps<'span'> & { tone?: Tone }) => (
  <span data-slot="badge" className={cn(styles({ tone }), className)} {...props} />
)
