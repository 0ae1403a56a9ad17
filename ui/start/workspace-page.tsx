import { loadedAhead } from '../kit/load-ahead'

/** Nearly every start leads to the workspace, so its code loads while the service is asked for the user. */
export const WorkspacePage = loadedAhead(
  async () => (await import('../workspace/brand-workspace')).BrandWorkspace,
)
