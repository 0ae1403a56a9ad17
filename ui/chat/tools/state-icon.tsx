import { CircleAlert, CircleCheck, CircleStop } from 'lucide-react'
import { Spinner } from '../../kit/spinner'
import type { ToolState } from './tool-calls'

const icons = {
  stopped: { Icon: CircleStop, className: 'text-muted-foreground' },
  running: { Icon: Spinner, className: 'text-primary' },
  completed: { Icon: CircleCheck, className: 'text-success' },
  error: { Icon: CircleAlert, className: 'text-destructive' },
}

export function StateIcon({ state, label }: { state: ToolState; label: string }) {
  const { Icon, className } = icons[state]
  return (
    <span role="img" aria-label={label} title={label} className="ml-auto">
      <Icon className={className} />
    </span>
  )
}
