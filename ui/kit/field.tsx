import { type ComponentProps, createContext, type ReactNode, useContext, useId } from 'react'
import { cn } from './cn'

const FieldContext = createContext<{
  id?: string
  'aria-describedby'?: string
  'aria-invalid'?: boolean
  required?: boolean
}>({})

/** Returns the props that associate a control with the label, hint and error of its `Field`. */
export const useField = () => useContext(FieldContext)

/** A control with its label above and its hint or error below. */
export function Field({
  label,
  hint,
  error,
  required = false,
  className,
  children,
}: {
  label: ReactNode
  hint?: ReactNode
  error?: ReactNode
  required?: boolean
  className?: string
  children: ReactNode
}) {
  const id = useId()
  const note = error || hint
  return (
    <div className={cn('flex flex-col', className)}>
      <label htmlFor={id} className="mb-1 text-body-sm font-semibold">
        {label}
        {required && (
          <span aria-hidden className="ml-0.5 text-destructive">
            *
          </span>
        )}
      </label>
      <FieldContext
        value={{
          id,
          'aria-describedby': note ? `${id}-note` : undefined,
          'aria-invalid': error ? true : undefined,
          required: required || undefined,
        }}
      >
        {children}
      </FieldContext>
      {note && (
        <p
          id={`${id}-note`}
          role={error ? 'alert' : undefined}
          className={cn('mt-1 text-caption', error ? 'text-destructive' : 'text-muted-foreground')}
        >
          {note}
        </p>
      )}
    </div>
  )
}

/** The shared styles of all text inputs. */
export const fieldStyles = cn(
  'w-full rounded-control border border-border bg-card px-3 text-body text-foreground transition-[border-color,box-shadow]',
  'outline-none placeholder:text-muted-foreground',
  'focus-visible:border-primary focus-visible:ring-3 focus-visible:ring-primary/18 focus-visible:outline-none',
  'aria-invalid:border-destructive aria-invalid:focus-visible:ring-destructive/18',
  'disabled:cursor-not-allowed disabled:bg-surface disabled:text-foreground/40 disabled:placeholder:text-foreground/40',
)

export const Input = ({ className, ...props }: ComponentProps<'input'>) => (
  <input data-slot="input" {...useField()} className={cn(fieldStyles, 'h-9', className)} {...props} />
)

export const Textarea = ({ className, ...props }: ComponentProps<'textarea'>) => (
  <textarea
    data-slot="textarea"
    {...useField()}
    className={cn(fieldStyles, 'min-h-20 resize-none py-1.5', className)}
    {...props}
  />
)
