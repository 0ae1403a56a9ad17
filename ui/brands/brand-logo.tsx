import { cn } from '../kit/cn'

/** Shows the brand's logo, or the first character of its name if it has none. */
export const BrandLogo = ({
  name,
  logo,
  className,
}: {
  name: string
  logo?: string | null
  className?: string
}) =>
  logo ? (
    <img
      src={logo}
      alt=""
      draggable={false}
      className={cn('size-8 shrink-0 rounded-control bg-card object-cover', className)}
    />
  ) : (
    <span
      aria-hidden
      className={cn(
        'flex size-8 shrink-0 items-center justify-center rounded-control bg-primary text-heading text-primary-foreground',
        className,
      )}
    >
      {[...name.trim()][0]?.toUpperCase()}
    </span>
  )
