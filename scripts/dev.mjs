// The same application, its page served from the sources: it reloads as they change.
import { buildIfChanged, installBrowser, installChineseFonts, installPackages } from './setup.mjs'

installPackages()
installBrowser()
installChineseFonts()
await buildIfChanged()

const { createServer } = await import('vite')
const { uiConfig } = await import('./build.mjs')
const server = await createServer({
  ...uiConfig,
  logLevel: 'info',
  base: '/',
  server: { host: 'localhost', port: 1420, strictPort: true },
})
await server.listen()
process.env.RENDERER_DEV_URL = 'http://localhost:1420/'
await import('./start.mjs')
