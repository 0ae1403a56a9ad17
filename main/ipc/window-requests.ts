import { windowRequests } from '../../common/ipc/requests-window'
import type { Services } from '../services'
import { log } from '../shell/log'
import { registerRequests } from './register'

export function registerWindowRequests(services: Services) {
  const { application, closeGuard, state } = services
  registerRequests(application.ipc, windowRequests, {
    'window:setAgentRunning': ({ running }) => {
      closeGuard.isAgentRunning = running
      log.info('[index] setAgentRunning:', running)
      if (!running) closeIdleBrowser(services)
    },
    'window:confirmClose': (_, { sender }) => closeGuard.confirm(sender),
    'window:cancelClose': () => {
      closeGuard.cancel()
      state.isRestartingForUpdate = false
    },
    'window:log': ({ level, text }) => log[level](text),
  })
}

/** The embedded browser belongs to the run, unless the user has taken it over. */
function closeIdleBrowser({ browserHost }: Services) {
  if (!browserHost || browserHost.state === 'user_control') return
  browserHost
    .close({ preserveIfUserControl: true })
    .catch(error => log.warn('[index] Failed to close browser host when agent stopped:', error))
}
