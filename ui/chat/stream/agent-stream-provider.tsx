import { type Context, createContext, type ReactNode, useContext } from 'react'
import { AppError } from '../../requests/errors'
import type { ThreadState } from './thread-state'
import { type AgentStreamActions, useAgentStream } from './use-agent-stream'
import type { ThreadAddress } from './worker-request'

// Two contexts, so that components that only act are not redrawn while an answer streams.
const StateContext = createContext<ThreadState | undefined>(undefined)
const ActionsContext = createContext<AgentStreamActions | undefined>(undefined)

export function AgentStreamProvider({ children, ...thread }: ThreadAddress & { children: ReactNode }) {
  const { state, actions } = useAgentStream(thread)
  return (
    <ActionsContext value={actions}>
      <StateContext value={state}>{children}</StateContext>
    </ActionsContext>
  )
}

export const useAgentStreamState = () => useProvided(StateContext)
export const useAgentStreamActions = () => useProvided(ActionsContext)

function useProvided<Value>(context: Context<Value | undefined>) {
  const value = useContext(context)
  if (value) return value
  throw new AppError('internal', 'Agent stream hooks must be used within AgentStreamProvider', {
    layer: 'renderer',
    hook: 'useAgentStreamContext',
  })
}
