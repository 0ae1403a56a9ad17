import { exportRequests } from '../../common/ipc/requests-knowledge'
import type { Application } from '../../runtime/types'
import type { DocumentExport } from '../export/document-export'
import { registerRequests } from './register'

export function registerExportRequests({ ipc, dialogs }: Application, documentExport: DocumentExport) {
  registerRequests(ipc, exportRequests, {
    'dialog:exportDocument': (request, { sender }) => {
      if (sender.isDestroyed) return { canceled: true, durationMs: 0 } as const
      return documentExport.executeDocumentExport(request, async options =>
        sender.isDestroyed ? null : dialogs.saveFile(sender, options),
      )
    },
  })
}
