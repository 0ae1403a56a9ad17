import type { ComponentProps } from 'react'
import { Button } from './button'
import { Hint } from './tooltip'

/** An icon-only button. Its tooltip shows the label, or the reason why it is disabled. */
export const IconButton = ({
  label,
  disabledReason,
  side,
  variant = 'ghost',
  size = 'icon-sm',
  ...props
}: ComponentProps<typeof Button> & {
  label: string
  disabledReason?: string
  side?: ComponentProps<typeof Hint>['side']
}) => (
  <Hint text={(props.disabled && disabledReason) || label} side={side}>
    <Button variant={variant} size={size} aria-label={label} {...props} />
  </Hint>
)
