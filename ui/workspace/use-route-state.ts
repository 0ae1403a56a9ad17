import { useEffect } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { toast } from 'sonner'
import { text } from '../texts'
import type { WorkspaceActions } from './workspace-actions'

const t = text('workspace')

interface PendingWorkspaceAction {
  type: string
  id: string
  title?: string
}

/** What another screen can ask of the workspace when it navigates there. */
export type RouteState = {
  pendingWorkspaceAction?: PendingWorkspaceAction
} | null

const startedActions = new WeakSet<PendingWorkspaceAction>()

/** Runs the route's action once the brand's data is there, and clears the state so that a reload repeats nothing. */
export function useRouteState(actions: WorkspaceActions, isDataLoaded: boolean) {
  const navigate = useNavigate()
  const { pathname, state } = useLocation()

  useEffect(() => {
    const action = (state as RouteState)?.pendingWorkspaceAction
    if (!action || !isDataLoaded || startedActions.has(action)) return
    void navigate(pathname, { replace: true, state: {} })
    startedActions.add(action)
    void run(action, actions)
  }, [actions, isDataLoaded, navigate, pathname, state])
}

async function run({ type, id, title }: PendingWorkspaceAction, actions: WorkspaceActions) {
  if (type === 'click_opportunity_risk') await actions.followUpOpportunity(id)
  else if (type === 'dismiss_opportunity') await actions.dismissOpportunity(id)
  else if (type === 'delete_opportunity') await actions.deleteOpportunity(id)
  else if (type === 'complete_opportunity' && (await actions.completeOpportunity(id)))
    toast.success(t('workspaceToast.actionCompleted', { title }))
}
