// Opens the application; on a fresh clone installs and builds first. Arguments go to the application.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import {
  buildIfChanged,
  giveUp,
  installBrowser,
  installChineseFonts,
  installPackages,
  isInstalled,
  root,
} from './setup.mjs'
import { startVirtualDisplay } from './virtual-display.mjs'

const needsDisplay = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
if (needsDisplay && !isInstalled('Xvfb'))
  giveUp(
    'There is no display. Start in a desktop session, or install a virtual display (package "xvfb") first.',
  )

installPackages()
installBrowser()
installChineseFonts()
await buildIfChanged()

const env = { ...process.env }
if (needsDisplay) {
  env.DISPLAY = (await startVirtualDisplay()).display
  console.log(`There is no screen: the window opens on the virtual display ${env.DISPLAY}`)
}
const application = spawn(
  process.execPath,
  ['--enable-source-maps', join(root, 'out/main/start.js'), ...process.argv.slice(2)],
  { stdio: 'inherit', env },
)
// The terminal sends Ctrl+C to the application as well, which then ends in order.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.on(signal, () => process.stdin.isTTY || application.kill(signal))
application.on('exit', code => process.exit(code ?? 1))
