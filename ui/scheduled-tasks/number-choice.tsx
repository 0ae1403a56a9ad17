import { type ComponentProps, useId } from 'react'
import { cn } from '../kit/cn'
import { Input } from '../kit/field'
import { text } from '../texts'

const t = text('workspace')

export const isWithin = (value: number | '', max: number) => value !== '' && value >= 1 && value <= max

/** A toggle button for one value of several. */
export const Chip = ({ className, ...props }: ComponentProps<'button'> & { 'aria-pressed': boolean }) => (
  <button
    type="button"
    className={cn(
      'flex h-8 min-w-8 items-center justify-center gap-1.5 rounded-control border border-border px-2.5 text-body-sm whitespace-nowrap transition-colors hover:bg-surface',
      'aria-pressed:border-primary aria-pressed:bg-primary-soft aria-pressed:text-primary',
      className,
    )}
    {...props}
  />
)

interface NumberProps {
  value: number | ''
  /** The smallest valid value is 1. */
  max: number
  unit: string
  /** Shown while the value is empty or out of range. */
  error: string
  onChange(value: number | ''): void
}

export function NumberField({ label, value, max, unit, error, onChange }: NumberProps & { label: string }) {
  const id = useId()
  const isInvalid = !isWithin(value, max)
  return (
    <div className="flex items-center gap-2 text-body-sm text-secondary-foreground">
      <label htmlFor={id}>{label}</label>
      <Input
        id={id}
        type="number"
        min={1}
        max={max}
        value={value}
        aria-invalid={isInvalid}
        aria-errormessage={isInvalid ? `${id}-error` : undefined}
        // A wheel that scrolls the form would otherwise change the number below the pointer.
        onWheel={event => event.currentTarget.blur()}
        // A number field reports "e", "." and "-" as an empty value, so they are refused before they are inserted.
        onBeforeInput={event => /\D/.test(event.data) && event.preventDefault()}
        onChange={({ target }) =>
          /^\d*$/.test(target.value) && onChange(target.value && Number(target.value))
        }
        className="h-8 w-20 text-body-sm"
      />
      {unit}
      {isInvalid && (
        <span id={`${id}-error`} role="alert" className="text-caption text-destructive">
          {error}
        </span>
      )}
    </div>
  )
}

/** Buttons for the usual values, and a field for any other. */
export const NumberChoice = ({
  label,
  presets,
  presetLabel = String,
  ...field
}: NumberProps & { label: string; presets: number[]; presetLabel?(value: number): string }) => (
  <fieldset>
    <legend className="mb-1 text-body-sm font-semibold">{label}</legend>
    <div className="mb-2 flex flex-wrap gap-1.5">
      {presets.map(preset => (
        <Chip key={preset} aria-pressed={preset === field.value} onClick={() => field.onChange(preset)}>
          {presetLabel(preset)}
        </Chip>
      ))}
    </div>
    <NumberField label={t('cron.schedule.custom')} {...field} />
  </fieldset>
)
