import { Circle, CircleCheck, ListChecks, LoaderCircle } from 'lucide-react'
import { cn } from '../../kit/cn'
import { Spinner } from '../../kit/spinner'
import { text } from '../../texts'
import { Chevron, stepButtonStyles } from './collapsible-section'
import type { Todo } from './todos'

const t = text('workspace')

const looks = {
  completed: { Icon: CircleCheck, color: 'text-success' },
  running: { Icon: LoaderCircle, color: 'text-primary' },
  pending: { Icon: Circle, color: 'text-muted-foreground' },
  error: { Icon: Circle, color: 'text-muted-foreground' },
}

/** The agent's plan and how far it has come. */
export function TodoCard({
  todos,
  isLive,
  expanded,
  onToggle,
}: {
  todos: Todo[]
  /** The agent is working on this list right now. */
  isLive: boolean
  expanded: boolean
  onToggle(expanded: boolean): void
}) {
  const done = todos.filter(todo => todo.state === 'completed').length
  return (
    <div className="my-1 rounded-card border border-border">
      <button
        type="button"
        aria-expanded={expanded}
        className={cn(stepButtonStyles, 'h-9 w-full rounded-card px-3 text-secondary-foreground')}
        onClick={() => onToggle(!expanded)}
      >
        <ListChecks className="text-muted-foreground" />
        <span className="font-semibold text-foreground">{`${done}/${todos.length}`}</span>
        {t('todoItems')}
        <Chevron open={expanded} className="ml-auto text-muted-foreground" />
      </button>
      {expanded && (
        <ul className="px-3 pb-2 empty:hidden">
          {todos.map(({ content, state }, index) => {
            const Icon = state === 'running' && isLive ? Spinner : looks[state].Icon
            return (
              <li key={index} className="flex gap-2.5 py-1 text-body-sm">
                <span role="img" aria-label={t(`toolStatus.${state}`)} className="mt-0.75 shrink-0">
                  <Icon className={cn('size-3.5', looks[state].color)} />
                </span>
                <span
                  className={cn(
                    'wrap-anywhere',
                    state === 'completed' && 'text-muted-foreground line-through',
                  )}
                >
                  {content}
                </span>
              </li>
            )
          })}
        </ul>
      )}
    </div>
  )
}
