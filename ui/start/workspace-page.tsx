import { type ComponentType, lazy, useState } from 'react'

let loaded: ComponentType | undefined

/** Nearly every start leads to the workspace, so its code loads while the service is asked for the user. */
export async function loadWorkspace() {
  const { BrandWorkspace } = await import('../workspace/brand-workspace')
  loaded = BrandWorkspace
  return { default: BrandWorkspace }
}

const LazyWorkspace = lazy(loadWorkspace)

/**
 * The workspace, without a placeholder if its code has loaded. A lazy component always begins with one, and React keeps
 * that for at least 300 ms.
 */
export function WorkspacePage() {
  const [Workspace] = useState(() => loaded ?? LazyWorkspace)
  return <Workspace />
}
