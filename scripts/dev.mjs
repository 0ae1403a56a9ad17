// Runs the application from the sources. The page reloads as its files change; a change to the code of any Node
// process rebuilds them all and restarts the application.
import { once } from 'node:events'
import { launch, prepareLaunch } from './launch.mjs'
import { forwardSignals, root, sourceFolders } from './setup.mjs'

const QUIET_MS = 200
const QUIT_TIMEOUT_MS = 5_000

const env = { ...(await prepareLaunch()), RENDERER_DEV_URL: 'http://localhost:1420/' }

// These packages exist only after the installation above.
const { watch } = await import('chokidar')
const { createServer } = await import('vite')
const { buildProcesses, uiConfig } = await import('./build.mjs')

const pageServer = await createServer({
  ...uiConfig,
  logLevel: 'info',
  base: '/',
  server: { host: 'localhost', port: 1420, strictPort: true },
})
await pageServer.listen()

const exitWithApplication = code => process.exit(code ?? 1)
let application = launch(env).on('exit', exitWithApplication)
const isRunning = () => application.exitCode === null && application.signalCode === null
forwardSignals(() => (isRunning() ? application : process.exit()))
process.on('SIGINT', () => isRunning() || process.exit())

async function restart() {
  console.log('Rebuilding …')
  if (isRunning()) {
    application.off('exit', exitWithApplication).kill()
    // A running agent makes the application ask before it quits.
    const timer = setTimeout(() => application.kill('SIGKILL'), QUIT_TIMEOUT_MS)
    await once(application, 'exit')
    clearTimeout(timer)
  }
  try {
    await buildProcesses()
    application = launch(env).on('exit', exitWithApplication)
  } catch (error) {
    console.error(`${error.message}\nThe build failed. Waiting for the next change.`)
  }
}

let restarts = Promise.resolve()
let quietTimer
watch(
  sourceFolders.filter(folder => folder !== 'ui' && folder !== 'scripts'),
  { cwd: root, ignoreInitial: true, ignored: /\.test\.tsx?$/ },
).on('all', () => {
  clearTimeout(quietTimer)
  quietTimer = setTimeout(() => (restarts = restarts.then(restart)), QUIET_MS)
})
