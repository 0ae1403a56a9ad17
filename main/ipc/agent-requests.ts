import { pick } from '../../common/ipc/request'
import { agentRequests } from '../../common/ipc/requests-agent'
import { scheduledRunRequests } from '../../common/ipc/requests-brands'
import { browserRequests } from '../../common/ipc/requests-browser'
import type { IpcRegistry } from '../../runtime/types'
import type { AgentHost } from '../agent-host/agent-host'
import { isLogLevel, log } from '../base/log'
import { registerRequests } from './register'

export function registerAgentRequests(
  ipc: Pick<IpcRegistry, 'handle'>,
  { bridge, pool, scheduledRuns }: AgentHost,
) {
  registerRequests(ipc, agentRequests, {
    'agent-transport:request': call => bridge.request(call),
    'agent-transport:generate-title': request => bridge.generateTitle(request),
    'agent-transport:open-stream': ({ thread_id, ...request }, { sender }) =>
      bridge.openStream(sender, { ...request, threadId: request.threadId || thread_id }),
    'agent-transport:close-stream': ({ streamId }) => bridge.closeStream('CloseTransportStream', streamId),
    'agent-transport:unsubscribe-stream': ({ streamId }) => bridge.closeStream('StreamUnsubscribe', streamId),
    'agent-transport:cancel-run': thread => bridge.cancelRun(thread),
    'agent-transport:restart-if-broken': worker => pool.restartIfBroken(worker),
    'agent-transport:log-to-file': ({ level, scope, message, meta }) =>
      log[isLogLevel(level) ? level : 'info'](`[${scope}] ${message}`, meta ?? ''),
  })

  const { registry, getOccupancy } = scheduledRuns
  registerRequests(ipc, scheduledRunRequests, {
    'cron:stopRun': ({ threadId }) => {
      const phase = registry.stop(threadId)
      return phase ? ({ success: true, phase } as const) : ({ success: false, reason: 'not_found' } as const)
    },
    'cron:getRunPhase': ({ threadId }) => ({ phase: registry.getPhase(threadId) ?? 'not_found' }) as const,
  })
  registerRequests(ipc, pick(browserRequests, 'browser:getOccupancy'), {
    'browser:getOccupancy': getOccupancy,
  })
}
