import { windowRequests } from '../../common/ipc/requests-window'
import type { IpcRegistry } from '../../runtime/types'
import { log } from '../base/log'
import type { ProcessState } from '../base/process-state'
import type { BrowserHost } from '../browser/browser-host'
import type { CloseGuard } from '../shell/close-guard'
import { registerRequests } from './register'

interface Dependencies {
  closeGuard: CloseGuard
  state: ProcessState
  getBrowserHost(): BrowserHost | undefined
}

export function registerWindowRequests(
  ipc: IpcRegistry,
  { closeGuard, state, getBrowserHost }: Dependencies,
) {
  registerRequests(ipc, windowRequests, {
    'window:setAgentRunning': ({ running }) => {
      closeGuard.isAgentRunning = running
      log.info('[index] setAgentRunning:', running)
      if (!running) closeIdleBrowser(getBrowserHost())
    },
    'window:setUnsavedText': ({ isUnsaved }) => {
      closeGuard.hasUnsavedText = isUnsaved
    },
    'window:acceptCloseRequest': (_, { sender }) => closeGuard.noteReaction(sender),
    'window:confirmClose': (_, { sender }) => closeGuard.confirm(sender),
    'window:cancelClose': () => {
      closeGuard.cancel()
      state.isRestartingForUpdate = false
    },
    'window:log': ({ level, text }) => log[level](text),
  })
}

/** Closes the embedded browser that the agent run was using, unless the user has taken it over. */
function closeIdleBrowser(browserHost: BrowserHost | undefined) {
  if (!browserHost || browserHost.state === 'user_control') return
  browserHost
    .close({ preserveIfUserControl: true })
    .catch(error => log.warn('[index] Failed to close browser host when agent stopped:', error))
}
