// The service as a process of its own: node start.js --data=FOLDER [--port=8000 …] [--page-origin=ORIGIN …]

import { parseArgs } from 'node:util'
import { errorMessage } from '../common/error-message'
import type { LocalServiceMessage } from '../common/local-service'
import { startService } from './index'

const { values } = parseArgs({
  options: {
    data: { type: 'string' },
    port: { type: 'string', multiple: true, default: ['8000'] },
    'page-origin': { type: 'string', multiple: true, default: [] },
  },
})

const tell = (message: LocalServiceMessage) => (process.send ? process.send(message) : console.log(message))

try {
  if (!values.data) throw new Error('--data=FOLDER is missing')
  const service = await startService({
    dataFolder: values.data,
    port: values.port.map(Number),
    pageOrigins: values['page-origin'],
  })
  // The application decides when this process ends, not the terminal's Ctrl+C, which reaches both.
  if (process.send) process.on('SIGINT', () => {})
  process.once('disconnect', async () => {
    await service.stop()
    process.exit()
  })
  tell({ url: service.url })
} catch (error) {
  tell({ error: errorMessage(error) })
  process.exitCode = 1
  process.disconnect?.()
}
