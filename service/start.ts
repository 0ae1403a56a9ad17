// The service as a process of its own: node start.js --data=FOLDER [--port=8000] [--page-origin=ORIGIN …]
// As the application's child it does not listen itself: the application holds the port and passes connections on.

import type { Socket } from 'node:net'
import { parseArgs } from 'node:util'
import '../common/prepare-fetch'
import { errorMessage } from '../common/error-message'
import { APPLICATION_KEY_VARIABLE, type LocalServiceMessage } from '../common/local-service'
import { startService } from './index'

const { values } = parseArgs({
  options: {
    data: { type: 'string' },
    port: { type: 'string', default: '8000' },
    'page-origin': { type: 'string', multiple: true, default: [] },
  },
})

const tell = (message: LocalServiceMessage) => (process.send ? process.send(message) : console.log(message))

try {
  if (!values.data) throw new Error('--data=FOLDER is missing')
  const service = await startService({
    dataFolder: values.data,
    port: Number(values.port),
    isPortHeldByParent: process.send !== undefined,
    applicationKey: process.env[APPLICATION_KEY_VARIABLE],
    pageOrigins: values['page-origin'],
  })
  // A terminal or the end of the desktop session signals both processes. The application ends this one last, because
  // the agent would lose an answer that it is receiving.
  if (process.send) for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => {})
  process.once('disconnect', async () => {
    await service.stop()
    process.exit()
  })
  process.on('message', (_, socket) => socket && service.accept(socket as Socket))
  tell({ url: service.url, recovery: service.recovery })
} catch (error) {
  tell({ error: errorMessage(error) })
  process.exitCode = 1
  process.disconnect?.()
}
